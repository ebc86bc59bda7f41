import { expect, test } from 'vitest'
import { routesOf } from '../../../test/support/routes.ts'
import { scratchHome } from '../../../test/support/scratch.ts'

scratchHome()

test.each([
  [
    'Express, with functions that take the router, and a prefix from the settings',
    `
=== src/app.ts
import config from './config'
import routes from './api'
import shops from './shops'
const app = express()
const others = { '/shops': shops }
app.use(express.json())
app.use(config.api.prefix, routes())
for (const [path, router] of Object.entries(others)) app.use(path, router)
=== src/shops.ts
const shops = Router()
shops.get('/:id', show)
export default shops
=== src/config.ts
export default { api: { prefix: '/api' }, logs: { prefix: 'shop-' } }
=== src/api/index.ts
import orders from './orders'
import { users, admins } from './users'
export default () => {
  const app = Router()
  orders(app)
  users(app)
  admins(app)
  return app
}
=== src/api/orders.ts
const route = Router()
export default (app: Router) => {
  app.use('/orders', route)
  route
    .route('/:id')
    .get(show)
    .delete(remove)
}
=== src/api/users.ts
export function users(app) {
  app.get('/users', list)
}
export const admins = (app) => {
  const own = Router()
  app.use('/admins', own)
  own.get('/', list)
}
`,
    ['DELETE /api/orders/:id', 'GET /api/admins', 'GET /api/orders/:id', 'GET /api/users', 'GET /shops/:id'],
  ],
  [
    'Express, with chained calls, a list of routers, and routers without a path of their own',
    `
=== src/app.js
const app = express()
const routes = require('./routes')
app.use('/v1', routes.api)
=== src/routes/index.js
module.exports = require('./api')
=== src/routes/api.js
const orders = require('./orders')
const router = express.Router()
const all = [{ path: '/orders', route: orders }]
all.forEach((each) => {
  router.use(each.path, each.route)
})
const internal = express.Router().use('/stock', require('./stock'))
router.use(internal)
module.exports = { api: router }
=== src/routes/orders.js
const PATH = '/open'
module.exports = express.Router()
  .get('/', list)
  .get(
    \`\${PATH}/:id\`,
    list,
  )
=== src/routes/stock.js
class Stock {
  constructor() {
    this.path = '/items'
    this.router = Router()
    this.router.get<Item[]>(this.path, list)
  }
}
module.exports = new Stock().router
`,
    ['GET /v1/orders', 'GET /v1/orders/open/:id', 'GET /v1/stock/items'],
  ],
  [
    'Express, with a function that mounts routers, and one that makes them',
    `
=== src/app.js
const orders = require('./orders')
const users = require('./users')
const { health, isUser } = require('./health')
async function createApp() {
  const app = express()
  function use(path, router) {
    app.use(path, router)
    app.use(path, notFound)
  }
  use('/orders', orders)
  app.use('/users', await users.getRouter())
  app.use('/me', isUser)
  app.use('/health', health)
}
=== src/health.js
async function health(req, res) {
  res.end()
}
const isUser = (req, res, next) => next()
module.exports = { health, isUser }
=== src/routers.js
exports.create = () => express.Router()
=== src/orders.js
const router = require('./routers').create()
router.get('/:id', show)
module.exports = router
=== src/users.js
const routers = require('./routers')
async function getRouter() {
  const router = routers.create()
  router.get('/', list)
  return router
}
module.exports.getRouter = getRouter
`,
    ['ALL /health', 'GET /orders/:id', 'GET /users'],
  ],
  [
    'Express, with a function that adds routes, and one that makes a new router for each of several files',
    `
=== src/app.js
const api = require('./api')
const auth = require('./auth')
function start() {
  const app = express()
  auth.init(app)
  app.use('/api', api.init())
}
=== src/api.js
const { isUser } = require('./auth')
const orders = require('./orders')
const shops = require('./shops')
function init() {
  const router = express.Router()
  router.use(isUser)
  router.use('/orders', orders.init())
  router.use('/shops', shops.init())
  return router
}
module.exports = { init }
=== src/auth.js
const router = express.Router()
function isUser(req, res, next) {
  next()
}
function init(app) {
  app.use('/auth', router)
  router.get('/login', login)
}
module.exports = { init, isUser }
=== src/table.js
function init(name) {
  const router = express.Router()
  router.get('/', list)
  return router
}
module.exports = { init }
=== src/orders.js
const table = require('./table')
function init() {
  const router = table.init('orders')
  router.post('/:id', pay)
  return router
}
module.exports = { init }
=== src/shops.js
const table = require('./table')
function init() {
  return table.init('shops')
}
module.exports = { init }
`,
    ['GET /api/orders', 'GET /api/shops', 'GET /auth/login', 'POST /api/orders/:id'],
  ],
  [
    'Express, with functions that each have a router of the same name',
    `
=== src/app.ts
import { carts, orders, shops } from './routes'
const app = express()
app.use('/orders', orders())
app.use('/carts', carts())
app.use(shops)
=== src/routes.ts
const router = Router()
export function orders() {
  const router = Router()
  router.get('/open', list)
  return router
}
export const carts = () => {
  const router = Router()
  const items = Router()
  items.get('/:id', show)
  router.use('/items', items)
  router.post('/', add)
  return router
}
router.get('/shops', list)
export { router as shops }
`,
    ['GET /carts/items/:id', 'GET /orders/open', 'GET /shops', 'POST /carts'],
  ],
  [
    'chi, with routers of the same name, and one that is mounted after it was filled',
    `
=== go.mod
module shop
=== main.go
package main

import (
	"github.com/go-chi/chi/v5"
	"shop/stock"
)

func main() {
	r := chi.NewRouter()
	api := chi.NewRouter()
	stock.Register(config, api)
	r.Mount("/orders", orders())
	r.Mount("/carts", carts())
	r.Mount("/api", api)
}
=== stock/routes.go
package stock

import "github.com/go-chi/chi/v5"

func Register(config Config, router chi.Router) {
	router.Get("/stock", list)
}
=== routes.go
package main

import "github.com/go-chi/chi/v5"

func orders() chi.Router {
	router := chi.NewRouter()
	router.Get("/open", list)
	return router
}

func carts() chi.Router {
	router := chi.NewRouter()
	router.Post("/", add)
	return router
}
`,
    ['GET /api/stock', 'GET /orders/open', 'POST /carts'],
  ],
  [
    'Hono, with route descriptions that functions add to a router',
    `
=== src/index.ts
import { shops } from './shops'
const app = new Hono().basePath('/api')
const routes = app.get('/health', (c) => c.text('ok')).route('/shops', shops)
=== src/shops/index.ts
import { showShop } from './show'
export const shops = new OpenAPIHono<{ Variables: Variables }>()
showShop(shops)
=== src/shops/show.ts
const route = createRoute({ method: 'get', path: '/{id}', responses: {} })
export const showShop = (api: typeof shops) => api.openapi(route, async (c) => c.json(await find(c)))
`,
    ['GET /api/health', 'GET /api/shops/:id'],
  ],
  [
    'Express and hapi, with all files of a folder',
    `
=== shop/app.js
const app = express()
for (const file of fs.readdirSync('./routes')) app.use('/api', require('./routes/' + file))
=== shop/routes/orders.js
const router = Router()
router.get('/orders', list)
module.exports = router
=== stock/server.js
await server.register({ plugin: require(\`./plugins/\${name}\`), routes: { prefix: '/v1' } })
=== stock/plugins/items.js
module.exports = { method: 'GET', path: '/items', handler: list }
`,
    ['GET /api/orders', 'GET /v1/items'],
  ],
  [
    'Fastify, with plugins inline, in other files and in a folder',
    `
=== src/app.ts
import orders from './orders'
const app = Fastify()
app.register(autoload, { dir: join(__dirname, 'routes') })
app.register(async (api) => {
  api.register(orders)
  app.get('/health', check)
}, { prefix: '/v1' })
=== src/orders.ts
export default async function (instance) {
  instance.withTypeProvider<Zod>().route({ method: 'GET', schema: { params: {} }, url: '/orders' })
}
=== src/routes/shops/index.ts
export default async (api: FastifyInstance) => {
  api.get('/:id(^\\\\d+$)', show)
}
`,
    ['GET /shops/:id', 'GET /v1/health', 'GET /v1/orders'],
  ],
  [
    'Fastify, with plugins from a module of modules, and one that is written where it is used',
    `
=== src/app.ts
import { routes } from './http'
const app = Fastify()
const start = config.start ? \`/\${config.start}\` : ''
app.register(routes.orders, { prefix: \`\${start}/orders\` })
=== src/http/index.ts
export * as routes from './routes'
=== src/http/routes/index.ts
export { default as orders } from './orders'
=== src/http/routes/orders.ts
import show from './show'
export default async function routes(fastify: FastifyInstance) {
  fastify.register(async function authenticated(fastify) {
    fastify.register(show)
  })
  fastify.register(async (users) => {
    const typed = users.withTypeProvider<Zod>()
    typed.post('/', add)
  })
  fastify.get('/', list)
}
=== src/http/routes/show.ts
export default async function routes(fastify: FastifyInstance) {
  fastify.get('/:id', show)
}
`,
    ['GET /orders', 'GET /orders/:id', 'POST /orders'],
  ],
  [
    'Hono, with a router that is mounted at two paths',
    `
=== tsconfig.json
{ "compilerOptions": { "baseUrl": "." } }
=== index.ts
import files from './src/files'
const v1 = new Hono().route('/files', files)
export default new Hono().basePath('/api').route('/v1', v1).route('/files', files)
=== src/files.ts
import { show } from './app/show'
const app = new Hono().get('/:id', show)
export default app
`,
    ['GET /api/files/:id', 'GET /api/v1/files/:id'],
  ],
  [
    'Hono, with an application that a function creates',
    `
=== src/create.ts
export function createApp() {
  const app = new Hono().basePath('/api')
  app.get('/health', check)
  return app
}
=== src/app.ts
import { createApp } from './create'
import orders from './orders'
const app = createApp()
orders(app)
=== src/orders.ts
export default (app: Hono) => app.get('/orders', list)
`,
    ['GET /api/health', 'GET /api/orders'],
  ],
  [
    'Express, with a class for each router',
    `
=== src/app.ts
import { Api } from './api'
app.use(basePath, new Api(config).router)
=== src/api.ts
import { Orders } from '@/orders'
const PATH = '/features'
const PATH_ONE = \`\${PATH}/:id\`
export class Api extends Controller {
  constructor(config) {
    this.use('/orders', new Orders(config)
      .router)
    this.get(PATH_ONE, this.show)
  }
}
=== src/orders.ts
export class Orders extends Controller {
  constructor() {
    this.route({ method: 'get', path: '', handler: this.list })
  }
}
=== web/src/Screen.tsx
const basePath = '/screens'
`,
    ['GET /features/:id', 'GET /orders'],
  ],
  [
    'Express, with routers that loops mount, also those of a list from another file',
    `
=== shop/src/app.ts
import orders from './orders'
import users from './users'
const app = express()
const routes = [{ path: '/orders', router: orders }, { path: '/users', router: users }]
for (const { path, router } of routes) app.use(\`/api\${path}\`, router)
=== shop/src/orders.ts
const router = Router()
router.get('/:id', show)
export default router
=== shop/src/users.ts
const router = Router()
for (const path of ['/:id', '/:id/name']) router.get(path, show)
export default router
=== stock/src/app.ts
class App {
  constructor(routes: Routes[]) {
    routes.forEach((route) => {
      this.app.use('/v1', route.router)
    })
  }
}
=== stock/src/items.ts
export class Items implements Routes {
  path = '/items'
  router = Router()
  constructor() {
    this.router.get(\`\${this.path}/:id\`, this.show)
  }
}
`,
    ['GET /api/orders/:id', 'GET /api/users/:id', 'GET /api/users/:id/name', 'GET /v1/items/:id'],
  ],
  [
    'Express, with several paths and routers in a call, and computed paths',
    `
=== src/app.ts
import { Config } from './config'
import { Login } from './login'
import { ordersRouter } from './orders'
const app = express()
const users = Router()
const orders = Router()
app.use(['/api', '/v1'], isUser, users, ordersRouter)
users.get('/users', list)
app.get(Login.PATH + '/:name(' + Config.names.join('|') + ')/new', (req, res) => res.json(login(req)))
=== src/orders.ts
export const ordersRouter = Router()
ordersRouter.get('/orders', list)
=== src/config.ts
export const Config = { server: { base: '/shop' } }
=== src/login.ts
import { Config } from './config'
export class Login {
  static readonly PATH = Config.server.base + '/login'
}
`,
    ['GET /api/orders', 'GET /api/users', 'GET /shop/login/:name/new', 'GET /v1/orders', 'GET /v1/users'],
  ],
  [
    'Express, with a list of routers in another file, and with paths that are named after files or in classes',
    `
=== shop/app.ts
import { routes } from './routes'
routes.forEach((route) => app.use(\`/api\${route.path}\`, route.router))
=== shop/routes/index.ts
import orders from './orders'
export const routes = [{ path: '/orders', router: orders }]
=== shop/routes/orders.ts
const router = Router()
router.get('/:id', show)
export default router
=== stock/app.js
fs.readdirSync('./items').forEach((file) => {
  const name = file.replace('.js', '')
  app.use(\`/v1/\${name}\`, require(\`./items/\${file}\`))
})
=== stock/items/books.js
const router = Router()
router.get('/:id', show)
module.exports = router
=== users/app.ts
for (const controller of controllers) app.use('/v2' + controller.path, controller.routes)
=== users/admins.ts
export class Admins {
  path = '/admins'
  routes = Router()
  constructor() {
    this.routes.get('/:id', this.show)
  }
}
`,
    ['GET /api/orders/:id', 'GET /v1/books/:id', 'GET /v2/admins/:id'],
  ],
  [
    'Express, with classes whose getters create the routers, and hapi with a prefix for several plugins',
    `
=== src/app.ts
import { Orders } from './orders'
class App {
  private paths = { orders: '/api/orders' }
  static get routes() {
    const router = Router()
    router.use(this.paths.orders, Orders.routes)
    return router
  }
}
=== src/orders.ts
export class Orders {
  static get routes(): Router {
    const router = Router()
    router.get('/:id', show)
    return router
  }
}
=== stock/server.ts
import { items } from './items'
await server.register([{ plugin: items, options: { db } }], { routes: { prefix: '/v1' } })
=== stock/items.ts
export const items = { name: 'items', register: (server) => server.route({ method: 'GET', path: '/items', handler: list }) }
`,
    ['GET /api/orders/:id', 'GET /v1/items'],
  ],
  [
    'Express, with functions that get a prefix or put a name into it',
    `
=== src/app.ts
import orders from './orders'
import items from './items'
const app = express()
orders(app, '/api')
items(app, 'books')
=== src/orders.ts
export default (app, prefix) => {
  app.get(\`\${prefix}/orders\`, list)
}
=== src/items.ts
export default (app, kind) => {
  const all = '/' + kind
  const one = all + '/:id'
  app.get(one, show)
}
`,
    ['GET /:kind/:id', 'GET /api/orders'],
  ],
  [
    'Hono on a route of Next.js',
    `
=== src/app/api/[[...path]]/route.ts
const app = new Hono().basePath('/api')
app.get('/orders', list)
export const GET = handle(app)
`,
    ['GET /api/orders'],
  ],
  [
    'Koa, with named routes and prefixes of routers',
    `
=== src/app.ts
import shops from './shops'
const api = new Router({ prefix: '/api' })
api.use('/shops', shops.routes(), shops.allowedMethods())
api.get('status', '/health', check)
app.use(api.routes())
=== src/shops.ts
const router = new Router()
router.del('/:id', remove)
export default router
`,
    ['DELETE /api/shops/:id', 'GET /api/health'],
  ],
  [
    'Elysia, with plugins, groups and options behind the handlers',
    `
=== src/app.ts
import { orders } from './orders'
import shops from './shops'
import { items } from './items'
const prefix = '/api'
export const app = new Elysia({ serve: { idleTimeout: 30 }, prefix })
  .use(orders)
  .guard({ detail: {} }, (app) => app.use(shops))
  .get('/health', 'up')
  .group('/v1', (api) => api.use(items).get('/users', ({ db }) => db.users()))
  .listen(3000)
=== src/items.ts
export const items = (app: Elysia) => app.get('/items', list)
=== src/orders.ts
export const orders = new Elysia({ name: 'orders', prefix: '/orders' })
  .get('/:id', show, { params: t.Object({ id: t.String() }) })
=== src/shops.ts
export default new Elysia({ prefix: '/shops' }).guard({ beforeHandle: isUser }, (app) => app.post('/', add))
`,
    ['GET /api/health', 'GET /api/orders/:id', 'GET /api/v1/items', 'GET /api/v1/users', 'POST /api/shops'],
  ],
  [
    'Effect Platform, with groups in another file',
    `
=== src/api.ts
import { Orders } from './orders'
export class Api extends HttpApi.make('shop')
  .add(Orders.prefix('/v1'))
  .add(HttpApiGroup.make('users').add(HttpApiEndpoint.del('remove', '/:id')).prefix('/users'))
  .prefix('/api') {}
=== src/orders.ts
export class Orders extends HttpApiGroup.make('orders')
  .add(HttpApiEndpoint.get('list', '/').addSuccess(Schema.Array(Order)))
  .add(HttpApiEndpoint.post('place')\`/new\`.setPayload(Order))
  .prefix('/orders') {}
`,
    ['DELETE /api/users/:id', 'GET /api/v1/orders', 'POST /api/v1/orders/new'],
  ],
  [
    'oRPC, with a prefix for all procedures',
    `
=== api/handler.ts
const handler = new OpenAPIHandler(router, { plugins: [] })
export const answer = (request) => handler.handle(request, { prefix: '/api', context: {} })
=== orders/list.ts
export const list = procedure.route({ method: 'GET', path: '/orders/{id}' }).input(schema).handler(find)
`,
    ['GET /api/orders/:id'],
  ],
  [
    'ts-rest, with contracts in other files',
    `
=== src/app.ts
import { contract } from './contract'
createExpressEndpoints(contract, router, express())
=== src/orders.ts
import { initServer } from '@ts-rest/express'
import { orders } from './contract/orders'
export default initServer().router(orders, {
  list: { handler: async () => list() },
  show: async ({ params }) => find(params.id),
})
=== src/contract/index.ts
import { orders } from './orders'
export const contract = initContract().router({ orders }, { pathPrefix: '/api' })
=== src/contract/orders.ts
const c = initContract()
export const orders = c.router(
  {
    list: { method: 'GET', path: '', responses: {} },
    show: { method: 'GET', path: '/:id', responses: {} },
  },
  { strictStatusCodes: true, pathPrefix: '/orders' },
)
`,
    ['GET /api/orders', 'GET /api/orders/:id'],
  ],
  [
    'Next.js, with a base path',
    `
=== web/next.config.js
const nextConfig = { basePath: '/shop' }
module.exports = nextConfig
=== web/pages/orders.jsx
export const getServerSideProps = load
=== docs/pages/index.jsx
export const getServerSideProps = load
`,
    ['GET /', 'GET /shop/orders'],
  ],
  [
    'NestJS, with a prefix that a file next to its start sets by default',
    `
=== src/main.ts
const app = await NestFactory.create(Shop)
=== src/setup/app.ts
app.setGlobalPrefix(config.get<string>('PREFIX', 'api'))
=== src/orders.controller.ts
@Controller('orders')
class Orders {
  @Get()
  list() {}
}
`,
    ['GET /api/orders'],
  ],
  [
    'NestJS, with a prefix and versions for the whole application',
    `
=== api/src/main.ts
app.setGlobalPrefix(config.get('app.apiPrefix'), { exclude: ['health'] })
app.enableVersioning()
app.use('/api/status', (req, res) => res.send('up'))
=== api/src/config.ts
export default { apiPrefix: process.env.API_PREFIX || 'api' }
=== api/src/orders.controller.ts
@Controller({ path: 'orders', version: '2' })
export class Orders {
  @Get(['', 'all'])
  list() {}
}
@Controller()
export class Health {
  @Get('health')
  check() {}
}
=== web/src/stub.controller.ts
@Controller('stub')
export class Stub {
  @Get()
  show() {}
}
`,
    ['ALL /api/status', 'GET /api/v2/orders', 'GET /api/v2/orders/all', 'GET /health', 'GET /stub'],
  ],
  [
    'NestJS, with controllers that inherit routes',
    `
=== src/table.controller.ts
export abstract class TableController {
  @Get(':id')
  show() {}
}
=== src/orders.controller.ts
import { TableController } from './table.controller'
@Controller('orders')
export class OrdersController extends TableController {
  @Post()
  place() {}
}
=== src/shops.controller.ts
import { TableController } from './table.controller'
@Controller('shops')
export class ShopsController extends TableController {}
`,
    ['GET /orders/:id', 'GET /shops/:id', 'POST /orders'],
  ],
  [
    'NestJS, with paths for modules, whose controllers may be in the same file',
    `
=== src/app.module.ts
import { routes } from './routes'
import { AdminModule } from './admin.module'
import { Health } from './controllers'
import { ShopModule } from './shop.module'
@Module({ imports: [RouterModule.register(routes), ShopModule, AdminModule], controllers: [Health] })
export class AppModule {}
=== src/routes.ts
import { ADMIN_PATH } from './paths'
import { AdminModule } from './admin.module'
import { ShopModule } from './shop.module'
const SHOP_PATH = '/shop'
export const routes: Routes = [
  { path: SHOP_PATH, module: ShopModule, children: [{ path: ADMIN_PATH, module: AdminModule }] },
]
=== src/paths.ts
export const ADMIN_PATH = 'admin'
=== src/shop.module.ts
import { Orders } from './controllers'
const CONTROLLERS = [Orders]
@Module({ controllers: CONTROLLERS })
export class ShopModule {}
=== src/admin.module.ts
import { Users } from './controllers'
@Module({
  providers: [Accounts],
  controllers: [
    Users,
  ],
})
export class AdminModule {}
=== src/controllers.ts
@Controller('orders')
export class Orders {
  @Get()
  list() {}
}
@Controller('users')
export class Users {
  @Get(':id')
  show() {}
}
@Controller('health')
export class Health {
  @Get()
  check() {}
}
`,
    ['GET /health', 'GET /shop/admin/users/:id', 'GET /shop/orders'],
  ],
  [
    'Decorated controllers with other controllers below them',
    `
=== src/shop.ts
import { Orders } from './orders'
@Controller('shop')
@ChildControllers([new Orders()])
export class Shop {
  @Get()
  show(req, res) {}
}
=== src/orders.ts
@Controller('orders')
export class Orders {
  @Get(':id')
  show(req, res) {}
}
`,
    ['GET /shop', 'GET /shop/orders/:id'],
  ],
  [
    'Express, with a loaded folder whose modules may have a default export, and a path in parentheses',
    `
=== src/server.ts
const app = express()
readdirSync(path.join(__dirname, 'api')).forEach((file) => {
  const loaded = require(path.join(__dirname, 'api', file))
  const router = loaded.default || loaded
  app.use('/api', router)
})
=== src/api/orders.ts
const router = Router()
router.get(('/orders/:id'), show)
export default router
`,
    ['GET /api/orders/:id'],
  ],
  [
    'Express, without a router that is only mounted in a comment, unless another file imports it',
    `
=== src/server.js
// const hooks = require('./routes/hooks')
// const users = require('./routes/users')
const app = express()
app.get('/health', check)
// app.use('/hooks', isUser, hooks)
// app.use('/users', users)
start(app)
=== src/start.js
const all = { users: require('./routes/users') }
=== src/routes/hooks.js
const router = Router()
router.get('/hooks', list)
module.exports = router
=== src/routes/users.js
const router = Router()
router.get('/users', list)
module.exports = router
=== src/routes/orders.js
const router = Router()
router.get('/orders', list)
module.exports = router
`,
    ['GET /health', 'GET /orders', 'GET /users'],
  ],
  [
    'tRPC, with procedures that are also REST routes, below the path of a page',
    `
=== apps/web/src/pages/api/v1/[...rest].ts
export default async function (req, res) {
  return createOpenApiNextHandler({ router: appRouter })(req, res)
}
=== packages/api/orders.ts
export const ordersRouter = router({
  show: publicProcedure
    .meta({ openapi: { method: 'GET', path: '/orders/{id}' } })
    .query(({ input }) => find(input.id)),
  place: publicProcedure
    .meta({ openapi: { enabled: false, method: 'POST', path: '/orders' } })
    .mutation(({ input }) => place(input)),
})
`,
    ['ALL /api/v1/*', 'GET /api/v1/orders/:id', 'Mutation place', 'Query show'],
  ],
  [
    'tRPC, with descriptions of REST routes that no handler serves',
    `
=== src/orders.ts
export const list = publicProcedure.meta({ openapi: { method: 'GET', path: '/orders' } }).query(() => all())
`,
    ['Query list'],
  ],
  [
    'go-swagger, with the base path of the specification',
    `
=== gen/restapi/embedded_spec.go
package restapi

var SwaggerJSON json.RawMessage

func init() {
	SwaggerJSON = json.RawMessage([]byte(\`{
  "basePath": "/api/v1",
  "paths": {}
}\`))
}
=== gen/restapi/operations/shop_api.go
package operations

func (o *ShopAPI) initHandlerCache() {
	o.handlers["POST"]["/orders/{id}"] = orders.NewPlaceOrder(o.context, o.OrdersPlaceOrderHandler)
}
`,
    ['POST /api/v1/orders/:id'],
  ],
  [
    'paths with constants from other files',
    `
=== api/paths.ts
export const ADMIN = { orders: '/all-orders' }
export const paths = { orders: '/orders', order: \`/orders/:id\` } as const
=== api/app.ts
import { ADMIN, paths } from './paths'
import { config } from './config'
const app = express()
app.get(\`/\${config.api.version}/jobs\`, jobs)
app.get(paths.orders, list)
app.get(paths.order + '/items', items)
app.get(ADMIN.orders, all)
const base = options.base ?? ''
const own = \`\${base}/health\`
app.get(\`\${process.env.PREFIX}/health\`, check)
app.get(\`\${own}/database\`, check)
=== api/config.ts
import { apiConfig } from './api-config'
export const config = { web: 1, api: apiConfig }
=== api/api-config.ts
export const apiConfig = { limit: 5, version: 'v1' }
=== api/stock.controller.ts
import { STOCK } from './stock.constants'
@Controller(STOCK)
export class Stock {
  @Get(':id')
  show() {}
}
=== api/stock.constants.ts
export const STOCK = 'stock'
=== shop/settings.py
class Paths:
    USERS = "/users"
=== shop/users.py
from shop.settings import Paths
app = FastAPI()
@app.get(f"{Paths.USERS}/{{id}}")
def show(id: int):
    return {}
=== go.mod
module shop
=== paths/paths.go
package paths
const Files = "/files/"
=== main.go
package main
import (
	"github.com/gin-gonic/gin"
	"shop/paths"
)
func main() {
	r := gin.Default()
	r.GET(paths.Files+":name", file)
}
`,
    [
      'GET /all-orders',
      'GET /files/:name',
      'GET /health',
      'GET /health/database',
      'GET /orders',
      'GET /orders/:id/items',
      'GET /stock/:id',
      'GET /users/:id',
      'GET /v1/jobs',
    ],
  ],
])('%s', (_, files, routes) => expect(routesOf(files)).toEqual(routes))

test('quickly reads paths that consist of each other', () => {
  const many = (name: string) => `\`${`\${${name}}`.repeat(3000)}\``
  const routes = "import { ALL } from './paths'\nconst app = express()\napp.get(ALL, list)\n"
  const paths = `export const ALL = ${many('PART')}\nconst PART = ${many('ALL')}\n`
  expect(routesOf(`\n=== app.ts\n${routes}=== paths.ts\n${paths}`)).toHaveLength(1)
})
