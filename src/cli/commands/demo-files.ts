type Files = Readonly<Record<string, string>>

/** The files of the sample shop's first commit, by path. */
export const DEMO_BASE: Files = {
  'package.json': `{
  "name": "acme-shop",
  "private": true,
  "type": "module",
  "dependencies": {
    "graphql": "^16.9.0",
    "pg": "^8.12.0",
    "pino": "^9.3.0",
    "zod": "^3.23.0"
  }
}
`,

  'AGENTS.md': `# Working in acme-shop

## Conventions

- Call external services through the shared \`httpClient\` in src/lib/httpClient.ts, never \`fetch\` directly.
- Log with \`logger\`, don't use \`console.log\` in application code.
- Keep SQL inside src/repositories; services call a repository instead of writing queries.
`,

  'schema.graphql': `type Order {
  id: ID!
  total: Int!
  credit: Int!
  status: String!
}

type Query {
  order(id: ID!): Order
}

type Mutation {
  placeOrder(cartId: ID!): Order!
}
`,

  'migrations/001_orders.sql': `CREATE TABLE orders (
  id UUID PRIMARY KEY,
  customer_id UUID NOT NULL,
  total INTEGER NOT NULL,
  credit INTEGER NOT NULL DEFAULT 0,
  status TEXT NOT NULL
);
`,

  'src/lib/httpClient.ts': `export const httpClient = {
  async post(url: string, body: unknown) {
    const response = await fetch(url, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(body),
    });
    return response.json();
  },
};
`,

  'src/lib/logger.ts': `import pino from 'pino';

export const logger = pino();
`,

  'src/lib/queue.ts': `import { logger } from './logger.js';

export const queue = {
  async publish(topic: string, payload: unknown) {
    logger.info({ topic, payload }, 'publish');
  },
};
`,

  'src/lib/db.ts': `import pg from 'pg';

export const pool = new pg.Pool();
`,

  'src/repositories/orderRepository.ts': `import { pool } from '../lib/db.js';

export async function insertOrder(id: string, customerId: string, total: number) {
  await pool.query("INSERT INTO orders (id, customer_id, total, status) VALUES ($1, $2, $3, 'placed')", [
    id,
    customerId,
    total,
  ]);
}

export async function findOrder(id: string) {
  const { rows } = await pool.query('SELECT * FROM orders WHERE id = $1', [id]);
  return rows[0];
}
`,

  'src/services/OrderService.ts': `import { randomUUID } from 'node:crypto';
import { logger } from '../lib/logger.js';
import { findOrder, insertOrder } from '../repositories/orderRepository.js';

export async function placeOrder(customerId: string, total: number) {
  const id = randomUUID();
  await insertOrder(id, customerId, total);
  logger.info({ id }, 'order placed');
  return findOrder(id);
}
`,

  'src/resolvers/Mutation/placeOrder.ts': `import { placeOrder } from '../../services/OrderService.js';

export async function resolve(_parent: unknown, _args: { cartId: string }, ctx: { userId: string }) {
  return placeOrder(ctx.userId, 0);
}
`,
}

/** The files that the feature branch adds or replaces, by path. */
export const DEMO_BRANCH: Files = {
  'schema.graphql': `type Order {
  id: ID!
  total: Int!
  credit: Int!
  status: String!
}

type GiftCard {
  code: String!
  balance: Int!
}

type Query {
  order(id: ID!): Order
}

type Mutation {
  placeOrder(cartId: ID!): Order!
  redeemGiftCard(code: String!, orderId: ID!): Order!
}
`,

  'migrations/002_gift_cards.sql': `CREATE TABLE gift_cards (
  code TEXT PRIMARY KEY,
  balance INTEGER NOT NULL,
  redeemed_at TIMESTAMPTZ
);
`,

  'src/repositories/giftCardRepository.ts': `import { pool } from '../lib/db.js';

export async function findGiftCard(code: string) {
  const { rows } = await pool.query('SELECT code, balance, redeemed_at FROM gift_cards WHERE code = $1', [code]);
  return rows[0];
}

export async function markRedeemed(code: string) {
  await pool.query('UPDATE gift_cards SET redeemed_at = now() WHERE code = $1', [code]);
}
`,

  'src/repositories/orderRepository.ts': `import { pool } from '../lib/db.js';

export async function insertOrder(id: string, customerId: string, total: number) {
  await pool.query("INSERT INTO orders (id, customer_id, total, status) VALUES ($1, $2, $3, 'placed')", [
    id,
    customerId,
    total,
  ]);
}

export async function findOrder(id: string) {
  const { rows } = await pool.query('SELECT * FROM orders WHERE id = $1', [id]);
  return rows[0];
}

export async function applyCredit(id: string, amount: number) {
  await pool.query('UPDATE orders SET credit = credit + $2 WHERE id = $1', [id, amount]);
}
`,

  'src/services/GiftCardService.ts': `import { queue } from '../lib/queue.js';
import { findGiftCard, markRedeemed } from '../repositories/giftCardRepository.js';
import { applyCredit, findOrder } from '../repositories/orderRepository.js';

export async function redeemGiftCard(code: string, orderId: string) {
  const card = await findGiftCard(code);
  if (!card || card.redeemed_at) throw new Error('This gift card has already been used');

  // Let the payments provider know before touching our own records.
  await fetch('https://payments.example.com/v1/gift-cards/redeem', {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ code, orderId }),
  });

  await markRedeemed(code);
  await applyCredit(orderId, card.balance);
  console.log('gift card redeemed', code);
  await queue.publish('gift-card.redeemed', { code, orderId });
  return findOrder(orderId);
}
`,

  'src/services/OrderService.ts': `import { randomUUID } from 'node:crypto';
import { logger } from '../lib/logger.js';
import { findOrder, insertOrder } from '../repositories/orderRepository.js';

export async function placeOrder(customerId: string, total: number, credit = 0) {
  const id = randomUUID();
  await insertOrder(id, customerId, Math.max(0, total - credit));
  logger.info({ id, credit }, 'order placed');
  return findOrder(id);
}
`,

  'src/resolvers/Mutation/redeemGiftCard.ts': `import { redeemGiftCard } from '../../services/GiftCardService.js';

export async function resolve(_parent: unknown, args: { code: string; orderId: string }) {
  return redeemGiftCard(args.code.trim().toUpperCase(), args.orderId);
}
`,
}
