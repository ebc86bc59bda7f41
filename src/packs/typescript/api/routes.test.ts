import { expect, test } from 'vitest'
import type { Pack } from '../../contract.ts'
import { adonis } from './adonis.ts'
import { astro } from './astro.ts'
import { bun } from './bun.ts'
import { express } from './express.ts'
import { fastify } from './fastify.ts'
import { fileRouters } from './file-routers.ts'
import { medusa } from './medusa.ts'
import { nest } from './nest.ts'
import { nextjs } from './nextjs.ts'
import { remix } from './remix.ts'
import { sails } from './sails.ts'
import { tanstack } from './tanstack.ts'
import { trpc } from './trpc.ts'

const CONTROLLER = `@Controller({ path: 'orders', version: '1' })
class Orders {
  @Get()
  list(
    @Query() page: Page,
  ) {
    if (page.size) {}
  }
  @Post(':id/refund')
  refund() {}
}`

const DECORATED = `const ORDERS = 'orders'
@controller(ORDERS)
@ApiExcludeController()
class Orders {
  @httpGet('/:id', isUser)
  show() {}
}`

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

const TABLE = `const orders = [
  { method: 'get', path: '/orders', handler: list },
  {
    method: 'POST',
    path: '/orders',
    async handler(req, res) {},
  },
]
const request = { method: 'GET', path: '/sent', data }`

const HELPER = `const PST = 'post'
function route(method, path, handler) {
  app[method](path, isUser, handler)
}
route(PST, '/orders', orders.add)
fetchJson('GET', '/sent')
add(router, 'put', '/orders/:id', [isUser], orders.change)
send(app, 'post', '/orders', { total })
const sent = await request(app, 'get', '/orders', query)`

const ACTIONS = `'use server'
export async function placeOrder() {}
export function format() {}
/*
export async function removed() {}
*/`

const GROUPS = `router.get('/', home)
router.group(() => {
  router.get('/orders', [OrdersController, 'index'])
  router.group(() => {
    router.get('/me', 'UsersController.me')
  }).prefix('users')
}).prefix('/api').middleware('auth')`

const SERVED = `Bun.serve({
  routes: {
    '/status': new Response('OK'),
    '/orders/:id': { GET: show, async POST(request) {} },
  },
})`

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
  [express, 'a.ts', `router.post('/orders/:id/refund', refund)`, ['1 POST /orders/:id/refund']],
  [express, 'a.ts', `ordersRouter.get('/x', h)\nmyrouter.get('/y', h)`, ['1 GET /x']],
  [express, 'a.ts', `const orders: Router = express.Router()\norders.get('/x', h)\ncache.get('/y')`, ['2 GET /x']],
  [express, 'a.js', `const orders = module.exports = Router()\norders.get('/x', h)`, ['2 GET /x']],
  [
    express,
    'a.ts',
    `web.handlers.get('/x/:id?', auth, async (req, res) => {})\ncache.get('/y', (value) => {})\nweb.handlers.get('/z', caught((req, res) => {}))`,
    ['1 GET /x/:id?', '3 GET /z'],
  ],
  [express, 'a.ts', `router.get(['/orders', '/orders/:id'], show)`, ['1 GET /orders', '1 GET /orders/:id']],
  [
    express,
    'a.ts',
    `import { paths } from './paths'\napp.get(paths.orders + '/:id', h)\nall.forEach(({ path }) => app.get(path, h))\napp.get(base + '/x', h)`,
    ['2 GET /|paths.orders|/:id', '4 GET /|base|/x'],
  ],
  [
    express,
    'a.ts',
    `app.all('/api/*', (req, res, next) => { next() })\napp.use('/health', (req, res) => res.end())\napp.use('/', (req, res) => res.end())\napp.use('/x', isUser, only('GET', (req, res) => res.end()))`,
    ['2 ALL /health', '4 GET /x'],
  ],
  [
    express,
    'a.ts',
    `app.all('/api/*', isUser)\napp.get('/api/orders', list)\napp.all('/auth/*', login)\napp.get('/x', h)`,
    ['2 GET /api/orders', '3 ALL /auth/*', '4 GET /x'],
  ],
  [
    express,
    'a.ts',
    `if (isWeb) {\n  app.all('*', render)\n} else {\n  app.get('/health', show)\n}`,
    ['2 ALL /*', '4 GET /health'],
  ],
  [express, 'a.ts', `app.on(['GET', 'HEAD'], '/x', h)\napp.on('error', '/y', h)`, ['1 GET /x', '1 HEAD /x']],
  [
    express,
    'a.ts',
    `const PATHS = { shop: { x: '/x' }, orders: { x: '/orders' } }\napp.getAsync(PATHS.orders.x, h)`,
    ['2 GET /orders'],
  ],
  [express, 'a.ts', GROUPS, ['1 GET /', '3 GET /api/orders', '5 GET /api/users/me']],
  [sails, 'config/routes.js', ACTIONS_BY_ROUTE, ['2 GET /orders/:id', '4 ALL /login', '5 GET /files/:id.:type']],
  [
    adonis,
    'a.ts',
    `router.resource('shops', ShopsController).apiOnly()`,
    [
      '1 GET /shops',
      '1 POST /shops',
      '1 GET /shops/:id',
      '1 PUT /shops/:id',
      '1 PATCH /shops/:id',
      '1 DELETE /shops/:id',
    ],
  ],
  [bun, 'a.ts', SERVED, ['3 ALL /status', '4 GET /orders/:id', '4 POST /orders/:id']],
  [fastify, 'a.ts', TABLE, ['2 GET /orders', '3 POST /orders']],
  [fastify, 'src/api.mock.ts', TABLE, []],
  [express, 'a.ts', HELPER, ['5 POST /orders', '7 PUT /orders/:id']],
  [express, 'a.ts', `server.put('/orders', { total })\nserver.get('/orders')\nawait server.post('/orders', order)`, []],
  [fastify, 'a.ts', `await app.get('/health', async () => 'up')`, ['1 GET /health']],
  [fastify, 'a.ts', `import axios from 'axios'\ninstance.put('/orders', order)`, []],
  [fastify, 'a.ts', `type Api = FastifyInstance\ninstance.put('/orders', order)`, ['2 PUT /orders']],
  [
    fastify,
    'a.ts',
    `x\nany.route({\n method: ['POST', 'PUT'],\n url: \`/orders/\${kind}\`,\n handler })`,
    ['2 POST /orders/:kind'],
  ],
  [fastify, 'a.ts', `any.route({ url: '/orders' })`, []],
  [nest, 'a.ts', CONTROLLER, ['3 GET /orders', '9 POST /orders/:id/refund']],
  [nest, 'a.ts', `@Controller()\n@Get('health')\n@Controller('late')`, ['2 GET /health']],
  [nest, 'a.ts', DECORATED, ['5 GET /orders/:id']],
  [nest, 'a.ts', `@nest.Controller('orders')\nclass A {\n  @nest.Get(':id')\n  show() {}\n}`, ['3 GET /orders/:id']],
  [nest, 'a.ts', `class OrdersController {\n  @get('/orders/{id}')\n  show() {}\n}`, ['2 GET /orders/:id']],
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
  [fileRouters, 'server/routes/health.ts', 'defineEventHandler(h)', ['1 ALL /health whole']],
  [fileRouters, 'server/routes/health.ts', 'export default h', []],
  [fileRouters, 'netlify/functions/hello.ts', 'export default h', ['1 ALL /.netlify/functions/hello whole']],
  [fileRouters, 'api/orders.ts', 'export default h', ['1 ALL /api/orders whole']],
  [fileRouters, 'api/orders.ts', 'export default h\nexport const GET = h', ['2 GET /api/orders']],
  [fileRouters, 'api/orders.ts', 'const orders = {}\nexport default orders', []],
  [fileRouters, 'api/orders.ts', 'export default class Orders {}', []],
  [fileRouters, 'api/orders.ts', METHODS, []],
])('$name in %s', (pack, path, text, entries) => {
  const found = pack.entries?.(text, path) ?? []
  expect(
    found.map(({ line, root, field, wholeFile }) => `${line} ${root} ${field}${wholeFile ? ' whole' : ''}`),
  ).toEqual(entries)
})

test.each<[Pack, text: string, mounts: string[]]>([
  [express, `app.use('/api', auth, guard.check, orders)`, ['/api orders']],
  [express, `app.use('/api', router.routes()); app.route("/v2", later)`, ['/api router', '/v2 later']],
  [
    express,
    `app.use('/v1', limit({ max: 5 }), orders); app.use('/v2', require('./orders'))`,
    ['/v1 orders', '/v2 ./orders'],
  ],
  [express, `app.use(mount('/v3', orders))`, ['/v3 orders']],
  [express, `this.orders = require('./orders').router\napp.use('/v3', this.orders)`, ['/v3 ./orders']],
  [express, `app.use('/v3', (req, res, next) => orders(req, res, next))`, ['/v3 orders']],
  [express, `app.use('/api/*', isUser)`, []],
  [
    express,
    `const orders = ordersRouter(db)\nconst own = Router()\napp.use('/v4', orders)\napp.use('/v5', own)`,
    ['/v4 ordersRouter', '/v5 own'],
  ],
  [express, `app.use('/static', express.static('public')); app.use(json)`, []],
  [
    fastify,
    `app.register(orders, { logLevel: 'warn', prefix: '/orders' }); app.register(cors, {})`,
    ['/orders orders'],
  ],
])('$name mounts in %s', (pack, text, mounts) => {
  expect(pack.mounts?.find(text).map(({ prefix, name, module }) => `${prefix} ${name ?? module}`)).toEqual(mounts)
})
