import { COLUMN } from '../../../common/map-columns.ts'
import type { Analysis, AnalysisFile } from '../../../common/records/analysis.ts'
import type { DiffHunk } from '../../../common/records/diff.ts'
import type { EffectOp } from '../../../common/records/findings.ts'
import type { EntryNode, FileNode, MapEdge, SinkNode } from '../../../common/records/map.ts'
import type { Layer } from '../../../common/records/profile.ts'

/** Parses a hunk in the format of `git diff`, without its header. */
export function hunk(oldStart: number, newStart: number, text: string): DiffHunk {
  let oldNo = oldStart
  let newNo = newStart
  const lines = text.split('\n').map((line) => {
    const t = line[0] as '+' | '-' | ' '
    return { t, text: line.slice(1), ...(t !== '+' && { oldNo: oldNo++ }), ...(t !== '-' && { newNo: newNo++ }) }
  })
  return {
    header: `@@ -${oldStart},${oldNo - oldStart} +${newStart},${newNo - newStart} @@`,
    oldStart,
    newStart,
    lines,
  }
}

function file(
  path: string,
  layer: Layer,
  hunks: DiffHunk[],
  status: AnalysisFile['status'] = 'modified',
): AnalysisFile {
  const count = (t: string) => hunks.flatMap((each) => each.lines).filter((line) => line.t === t).length
  return { path, status, layer, added: count('+'), removed: count('-'), hunks }
}

/** The columns of changed files by layer. */
export const COLUMNS: Partial<Record<Layer, number>> = {
  ui: COLUMN.ui,
  entry: COLUMN.handlers,
  service: COLUMN.services,
  data: COLUMN.data,
}

function box({ path, layer, status, added, removed }: AnalysisFile, more: Partial<FileNode> = {}): FileNode {
  const label = path.slice(path.lastIndexOf('/') + 1)
  const col = COLUMNS[layer] ?? COLUMN.services
  return { id: `file:${path}`, type: 'file', file: path, label, sub: '', layer, col, status, added, removed, ...more }
}

function entry(field: string, path: string, status: EntryNode['status']): EntryNode {
  const base = {
    id: `op:Mutation.${field}`,
    type: 'entry',
    layer: 'entry',
    label: field,
    sub: '',
    col: COLUMN.entries,
  } as const
  return { ...base, root: 'mutation', file: path, line: 1, status, calls: [] }
}

function sink(target: string, label: string, sinkKind: string, more: Partial<SinkNode> = {}): SinkNode {
  const base = {
    id: `sink:${target}`,
    type: 'sink',
    layer: 'sink',
    label,
    sub: '',
    col: COLUMN.effects,
    status: 'context',
  } as const
  return { ...base, sinkKind, ...more }
}

const SERVICE = `+import { applyCredit } from '../repositories/orderRepository'
+
+/** Redeems a gift card against an order. */
+export async function redeemGiftCard(code: string, orderId: string) {
+  const card = await findGiftCard(code)
+  if (!card || card.redeemed_at) {
+    throw new Error('This gift card has already been used')
+  }
+  // Let the payments provider know before the balance moves.
+  await fetch(\`\${PAYMENTS}/v1/gift-cards/redeem\`, {
+    method: 'POST',
+    body: JSON.stringify({ code, orderId }),
+  })
+  await markRedeemed(code)
+  await applyCredit(orderId, card.balance)
+  queue.publish('gift-card.redeemed', { code, orderId })
+  return findOrder(orderId)
+}`

const ORDERS = ` export async function totalOf(orderId: string) {
   const order = await findOrder(orderId)
-  return order.items.reduce((sum, item) => sum + item.price, 0)
+  const sum = order.items.reduce((sum, item) => sum + item.price, 0)
+  return Math.max(0, sum - order.credit)
 }`

/** Returns a change whose mutation affects two tables, a service and an event. An unchanged file may break. */
export function sampleChange(): Analysis {
  const files = [
    file(
      'migrations/002_gift_cards.sql',
      'migration',
      [hunk(0, 1, '+CREATE TABLE gift_cards (\n+  code text,\n+  balance int\n+);')],
      'added',
    ),
    file('schema.graphql', 'schema', [hunk(8, 8, ' type Mutation {\n+  redeemGiftCard(code: String!): Order\n }')]),
    file(
      'src/handlers/redeemGiftCard.ts',
      'entry',
      [hunk(0, 1, '+export const handler = (args) => redeemGiftCard(args.code)')],
      'added',
    ),
    file('src/services/GiftCardService.ts', 'service', [hunk(0, 1, SERVICE)], 'added'),
    file('src/services/OrderService.ts', 'service', [hunk(12, 12, ORDERS)]),
    file(
      'src/repositories/giftCardRepository.ts',
      'data',
      [hunk(0, 1, "+export const markRedeemed = (code) => db('gift_cards').update({ code })")],
      'added',
    ),
    file('src/repositories/orderRepository.ts', 'data', [
      hunk(30, 30, " }\n+export const applyCredit = (id, credit) => db('orders').update({ credit })"),
    ]),
    file('test/giftCards.test.ts', 'test', [hunk(0, 1, "+test('a card is used once', () => {})")], 'added'),
  ]
  const [, , handler, giftCards, orders, cardData, orderData] = files as Required<typeof files>
  const caller: FileNode = {
    ...box({ ...handler!, path: 'src/handlers/placeOrder.ts', status: 'modified' }),
    status: 'context',
    impact: {
      kind: 'breaks',
      uses: 'src/services/OrderService.ts',
      symbols: [{ name: 'totalOf', why: 'params', line: 14, code: 'return totalOf(order)' }],
    },
  }
  const nodes = [
    entry('redeemGiftCard', 'schema.graphql', 'added'),
    entry('placeOrder', 'schema.graphql', 'resolver changed'),
    box(handler!),
    caller,
    ...[giftCards!, orders!, cardData!, orderData!].map((each) => box(each)),
    sink('table:giftcards', 'gift_cards', 'table', { tableState: 'new' }),
    sink('table:orders', 'orders', 'table'),
    sink('http:payments.example', 'payments.example', 'http'),
    sink('event:gift-card.redeemed', 'gift-card.redeemed', 'event'),
  ]
  const op = (kind: EffectOp['kind'], target: string, verb: string, path: string): EffectOp => {
    return { kind, target, verb, file: path, line: 1, fn: null, change: 'added', code: '' }
  }
  const ops = [
    op('schema', 'table:giftcards', 'CREATE TABLE', 'migrations/002_gift_cards.sql'),
    op('write', 'table:giftcards', 'UPDATE', cardData!.path),
    op('write', 'table:orders', 'UPDATE', orderData!.path),
    op('external', 'http:payments.example', 'POST', giftCards!.path),
    op('event', 'event:gift-card.redeemed', 'PUBLISH', giftCards!.path),
  ]
  const call = (from: string, to: string): MapEdge => ({ from, to, kind: 'call', fns: [] })
  const effects = ops.slice(1).map(
    ({ kind, target, verb, file }): MapEdge => ({
      from: `file:${file}`,
      to: `sink:${target}`,
      kind,
      label: verb,
      fns: [],
    }),
  )
  const edges = [
    call('op:Mutation.redeemGiftCard', `file:${handler!.path}`),
    call('op:Mutation.placeOrder', caller.id),
    call(`file:${handler!.path}`, `file:${giftCards!.path}`),
    call(caller.id, `file:${orders!.path}`),
    call(`file:${giftCards!.path}`, `file:${cardData!.path}`),
    call(`file:${giftCards!.path}`, `file:${orderData!.path}`),
    call(`file:${orders!.path}`, `file:${orderData!.path}`),
    ...effects,
  ]
  const sum = (side: 'added' | 'removed') => files.reduce((total, each) => total + each[side], 0)
  return {
    repo: 'acme-shop',
    repoPath: '',
    base: 'main',
    head: 'working tree',
    generatedAt: '2026-01-05T10:00:00.000Z',
    summary: {
      filesChanged: files.length,
      linesAdded: sum('added'),
      linesRemoved: sum('removed'),
      entryPoints: 2,
      mutations: 2,
      writes: 3,
      tablesWritten: 2,
      external: 1,
      newPatterns: 0,
      violations: 0,
      toCheck: 0,
      rarePatterns: 0,
      viaServices: 0,
      indirectWrites: 0,
      impacted: 1,
      tests: 1,
    },
    nodes,
    edges,
    ops,
    viaServices: [],
    entries: [],
    patterns: [],
    impacted: [],
    files,
    agentCommand: null,
    storyline: { entries: ['Mutation.redeemGiftCard', 'Mutation.placeOrder'], tiers: {} },
  }
}
