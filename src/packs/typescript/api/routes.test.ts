import { expect, test } from 'vitest'
import type { Pack } from '../../contract.ts'
import { astro } from './astro.ts'
import { fileRouters } from './file-routers.ts'
import { medusa } from './medusa.ts'
import { nest } from './nest.ts'
import { nextjs } from './nextjs.ts'
import { remix } from './remix.ts'
import { sails } from './sails.ts'
import { tanstack } from './tanstack.ts'
import { trpc } from './trpc.ts'

const RESOLVER = `@Resolver()
class Orders {
  @Mutation(() => Order)
  // Only users
  @UseGuards(
    login(),
  )
  async createOrder() {}
  @Query(() => [Order], { name: 'orders' })
  list() {}
}`

const PROCEDURES = `router({
  createOrder: protectedProcedure
    .input(schema)
    .mutation(create),
  orders: t.procedure.query(list),
  shop: withRole('admin')
    .query(async ({ ctx }) => {}),
  limit: 3,
})
const ownProcedure = protectedProcedure.use(owner)
export const findOrder = ownProcedure
  .input(z.object({ id: z.string() }))
  .query(({ ctx }) => ctx.db.query(find))
const path = \`/orders\${id ? \`/\${id}\` : ''}/lines\`
const copy = \`\${name.replace(/[\`'{]/g, '')}-copy\`
const quotes = [
  /'/, // Plain ones
  /\`/,
]
export const place = publicProcedure.mutation(create)`

const ACTIONS = `'use server'
export async function placeOrder() {}
export function format() {}
/*
export async function removed() {}
*/`

const ACTIONS_BY_ROUTE = `module.exports.routes = {
  'GET /orders/:id': 'orders/show',
  // 'PUT /orders/:id': 'orders/update',
  '/login': { action: 'login', cors: false },
  'GET r|^/files/(\\\\d+).(\\\\w+)$|id,type': { fn: sendFile },
}`

const METHODS = `export async function GET() {}
export const DELETE = remove
export const revalidate = 60
/*
export const PATCH = removed
*/`

test.each<[Pack, path: string, text: string, entries: string[]]>([
  [sails, 'config/routes.js', ACTIONS_BY_ROUTE, ['2 GET /orders/:id', '4 ALL /login', '5 GET /files/:id.:type']],
  [nest, 'a.ts', RESOLVER, ['3 Mutation createOrder', '9 Query orders']],
  [nextjs, 'app/api/orders/[id]/route.ts', METHODS, ['1 GET /api/orders/:id', '2 DELETE /api/orders/:id']],
  [nextjs, 'src/app/(shop)/cart/route.ts', METHODS, ['1 GET /cart', '2 DELETE /cart']],
  [nextjs, 'apps/app/src/app/app/cart/route.ts', METHODS, ['1 GET /app/cart', '2 DELETE /app/cart']],
  [nextjs, 'apps/app/app/app/cart/route.ts', METHODS, ['1 GET /app/cart', '2 DELETE /app/cart']],
  [nextjs, 'src/myapp/cart/route.ts', METHODS, []],
  [nextjs, 'app/api/auth/route.ts', 'export const { GET, POST } = handlers', ['1 GET /api/auth', '1 POST /api/auth']],
  [nextjs, 'app/api/auth/route.ts', "export { handler as PUT, auth } from '@/auth'", ['1 PUT /api/auth']],
  [nextjs, 'app/api/v1/orders/route.ts', "export * from '../../orders/route'", ['1 ALL /api/v1/orders']],
  [nextjs, 'pages/api/orders/index.ts', 'export default list', ['1 ALL /api/orders whole']],
  [nextjs, 'pages/api/orders.ts', "export { default } from '@/orders'", ['1 ALL /api/orders whole']],
  [
    nextjs,
    'pages/api/orders.ts',
    'const handler = createHandler()\nhandler.use(log)\nhandler.get(list)\nhandler.post(isUser, async () => {\n  db.get(1)\n})\nexport default handler',
    ['3 GET /api/orders', '4 POST /api/orders'],
  ],
  [
    nextjs,
    'pages/api/pay.ts',
    "export default (req, res) => {\n  if (req.method !== 'POST') return res.status(405).end()\n}",
    ['1 POST /api/pay whole'],
  ],
  [
    nextjs,
    'pages/api/orders.ts',
    "export default (req, res) => {\n  if (req.method === 'GET') {\n    show()\n  } else if (req.method === 'POST') {\n    place()\n  }\n}",
    ['1 GET /api/orders whole', '1 POST /api/orders whole'],
  ],
  [
    nextjs,
    'pages/api/orders.ts',
    "export default (req, res) => {\n  if (req.method === 'POST') {\n    res.send(`No\norder`)\n  }\n}",
    ['1 POST /api/orders whole'],
  ],
  [
    nextjs,
    'pages/api/orders.ts',
    "export default (req, res) => {\n  if (req.method === 'POST') {\n    return place()\n  }\n  show()\n}",
    ['1 ALL /api/orders whole'],
  ],
  [
    nextjs,
    'pages/api/orders.ts',
    "export default (req, res) => {\n  switch (req.method) {\n    case 'PUT':\n      return save()\n    default:\n      return res.status(405).end()\n  }\n}",
    ['1 PUT /api/orders whole'],
  ],
  [nextjs, 'pages/api/orders.ts', "export default withMethods(['GET'], list)", ['1 GET /api/orders whole']],
  [
    nextjs,
    'pages/api/orders.ts',
    'export default answer({ get: route({ run: list }), post: place })',
    ['1 GET /api/orders whole', '1 POST /api/orders whole'],
  ],
  [
    nextjs,
    'pages/api/orders.ts',
    'const handler = async (req, res) => {\n  await answer(req, res, { PUT: save })\n}\nexport default handler',
    ['1 PUT /api/orders whole'],
  ],
  [
    nextjs,
    'src/pages/orders/[id].page.tsx',
    'export default Order\nexport const getServerSideProps = withUser(load)',
    ['2 GET /orders/:id'],
  ],
  [nextjs, 'pages/about.tsx', 'export default About\nexport const getStaticProps = load', []],
  [nextjs, 'src/actions.ts', ACTIONS, ['2 Action placeOrder']],
  [
    remix,
    'app/routes/orders.$id.tsx',
    'export const loader = 1\nexport async function action() {}',
    ['1 GET /orders/:id', '2 POST /orders/:id'],
  ],
  [
    remix,
    'app/routes/orders.$id.tsx',
    "export function action() {\n  if (request.method.toLowerCase() !== 'put') return fail(405)\n}\nexport const loader = 1",
    ['1 PUT /orders/:id', '4 GET /orders/:id'],
  ],
  [
    remix,
    'app/routes/orders.$id.tsx',
    "export const action = createRoute({\n  method: 'DELETE',\n})",
    ['1 DELETE /orders/:id'],
  ],
  [
    remix,
    'app/routes/orders.tsx',
    'const { action, loader } = createRoute()\n\nexport { action, loader }',
    ['1 POST /orders', '1 GET /orders'],
  ],
  [remix, 'app/routes/orders.$id/route.tsx', 'export const loader = 1', ['1 GET /orders/:id']],
  [remix, 'app/routes/_index.tsx', 'export const loader = 1', ['1 GET /']],
  [remix, 'app/routes/_shop+/_layout.tsx', 'export const loader = 1', []],
  [remix, 'app/routes/orders_.$id.edit.tsx', 'export const loader = 1', ['1 GET /orders/:id/edit']],
  [remix, 'app/routes/sitemap[.]xml.tsx', 'export const loader = 1', ['1 GET /sitemap.xml']],
  [remix, 'app/routes/files.[robots.txt].tsx', 'export const loader = 1', ['1 GET /files/robots.txt']],
  [medusa, 'src/api/admin/orders/[id]/route.ts', METHODS, ['1 GET /admin/orders/:id', '2 DELETE /admin/orders/:id']],
  [fileRouters, 'src/routes/api/orders/[id].ts', METHODS, ['1 GET /api/orders/:id', '2 DELETE /api/orders/:id']],
  [
    fileRouters,
    'functions/api/orders/[id].ts',
    'export const onRequestGet = show\nexport function onRequest() {}',
    ['1 GET /api/orders/:id', '2 ALL /api/orders/:id'],
  ],
  [astro, 'site/src/pages/orders.json.ts', 'export const GET: APIRoute = list', ['1 GET /orders.json']],
  [
    tanstack,
    'src/routes/api/orders.$id.ts',
    `createFileRoute('/api/orders/$id')({\n server: { handlers: {\n  GET: show,\n  async DELETE() {},\n } } })\nconst place = createServerFn()`,
    ['3 GET /api/orders/:id', '4 DELETE /api/orders/:id', '6 Action place'],
  ],
  [
    trpc,
    'a.ts',
    PROCEDURES,
    ['2 Mutation createOrder', '5 Query orders', '6 Query shop', '11 Query findOrder', '20 Mutation place'],
  ],
  [fileRouters, 'src/routes/(shop)/_orders/@[id]/+server.ts', 'export const POST = 1', ['1 POST /_orders/@:id']],
  [
    fileRouters,
    'src/routes/+page.server.ts',
    'export const actions = {}\nexport const load = 1',
    ['2 GET /', '1 POST /'],
  ],
  [fileRouters, 'src/routes/orders/+layout.server.ts', 'export const load = 1', ['1 GET /orders']],
  [fileRouters, 'src/routes/(account)/+layout.server.ts', 'export const load = 1', []],
  [
    fileRouters,
    'server/api/orders/[id].post.ts',
    '\nexport default defineUserEventHandler(h)',
    ['2 POST /api/orders/:id whole'],
  ],
  [
    fileRouters,
    'server/api/orders.ts',
    "export default defineEventHandler((event) => {\n  assertMethod(event, ['GET', 'POST'])\n})",
    ['1 GET /api/orders whole', '1 POST /api/orders whole'],
  ],
  [fileRouters, 'server/routes/health.ts', 'defineEventHandler(h)', ['1 ALL /health whole']],
  [fileRouters, 'server/routes/health.ts', 'export default h', []],
  [fileRouters, 'netlify/functions/hello.ts', 'export default h', ['1 ALL /.netlify/functions/hello whole']],
  [fileRouters, 'api/orders.ts', 'export default h', ['1 ALL /api/orders whole']],
  [fileRouters, 'api/orders.ts', 'export default h\nexport const GET = h', ['2 GET /api/orders']],
  [fileRouters, 'api/orders.ts', 'const orders = {}\nexport default orders', []],
  [fileRouters, 'api/orders.ts', 'export default class Orders {}', []],
  [fileRouters, 'api/orders.ts', 'const router = express.Router({})\nexport default router', []],
  [fileRouters, 'api/errors.ts', 'export default function failed(error, req: Request, res, next: Next) {}', []],
  [fileRouters, 'api/orders.ts', METHODS, []],
  [fileRouters, 'api/vitest.config.ts', 'export default defineConfig({})', []],
])('$name in %s', (pack, path, text, entries) => {
  const found = pack.entries?.(text, path) ?? []
  expect(
    found.map(({ line, root, field, wholeFile }) => `${line} ${root} ${field}${wholeFile ? ' whole' : ''}`),
  ).toEqual(entries)
})
