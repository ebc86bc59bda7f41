import { expect, test } from 'vitest'
import { scratchHome, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { analyze } from '../analyze.ts'

scratchHome()

/** Returns the full paths of the routes in these files. Each file starts with a line "=== path". */
function routesOf(files: string): string[] {
  const repo = scratchRepo({ 'README.md': 'Shop' })
  const texts = files.split(/^=== /m).slice(1)
  writeFiles(repo, Object.fromEntries(texts.map((file) => file.split(/\n(.*)/s, 2))))
  return analyze(repo, { atlas: null })
    .entries.map(({ key }) => key)
    .sort()
}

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
    'FastAPI, with functions that each have a router of the same name',
    `
=== shop/__init__.py
=== shop/main.py
from shop.routes import carts, orders
app = FastAPI()
app.include_router(orders(), prefix="/orders")
app.include_router(carts(), prefix="/carts")
=== shop/routes.py
def orders():
    router = APIRouter()

    @router.get("/open")
    def list_open():
        return []

    return router


def carts():
    router = APIRouter(prefix="/all")

    @router.post("/")
    def add():
        return 1

    return router
`,
    ['GET /orders/open', 'POST /carts/all'],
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
    'FastAPI, with a prefix from the settings, a parameter in a prefix, and a mounted application',
    `
=== app/main.py
from app.api import api_router
from app.core.config import settings

backoffice = FastAPI()

@backoffice.get("/")
def index():
    return {}

app = FastAPI()
app.include_router(api_router, prefix=settings.API_V1_STR)
app.mount("/backoffice", app=backoffice)
=== app/core/config.py
class Settings(BaseSettings):
    API_V1_STR: str = "/api/v1"
=== app/api/__init__.py
from app.api import Stock, orders, users

api_router = APIRouter()
api_router.include_router(orders.router)
api_router.include_router(Stock.router, prefix="/stock")
api_router.include_router(
    users.admin_router,
    dependencies=[Depends(admin)],
    prefix="/{shop}/admins",
)
=== app/api/orders.py
router = APIRouter(prefix="/orders")
items = APIRouter(prefix="/items")

@items.get(
    "/{id:int}",
)
def show(id: int):
    return {}

router.include_router(items)
=== app/api/Stock.py
router = APIRouter()

@router.get("/left")
def left():
    return {}
=== app/api/users.py
router = APIRouter()
admin_router = APIRouter()

@admin_router.post("")
def add():
    return {}
`,
    ['GET /api/v1/orders/items/:id', 'GET /api/v1/stock/left', 'GET /backoffice', 'POST /api/v1/:shop/admins'],
  ],
  [
    'Flask, with routes in another module than their blueprint',
    `
=== shop/__init__.py
def create_app():
    app = Flask(__name__)
    from shop.orders import bp as orders_bp
    app.register_blueprint(orders_bp, url_prefix='/v1')
    return app
=== shop/orders/__init__.py
from flask import Blueprint

bp = Blueprint('orders', __name__, url_prefix='/orders')

from shop.orders import routes
=== shop/orders/routes.py
from shop.orders import bp

@bp.route('/<int:id>', methods=['PUT'])
def edit(id):
    return {}

def show(id):
    return {}

bp.add_url_rule('/<int:id>', view_func=show)

class Items(Resource):
    def get(self, id):
        return {}

    def post(self):
        return {}

api = Api(bp)
api.add_resource(Items, '/items', '/items/<int:id>')
`,
    ['GET /v1/:id', 'GET /v1/items/:id', 'POST /v1/items', 'PUT /v1/:id'],
  ],
  [
    'Django, with named and inline route tables, routers, and examples in a docstring',
    `
=== shop/urls.py
"""Examples:
    1. Add an import:  from my_app import views
    2. Add a URL to urlpatterns:  path('', views.home, name='home')
"""
from django.urls import include, path, re_path
from rest_framework.routers import DefaultRouter
from shop import views

router = DefaultRouter()
router.register(r'orders', views.OrderViewSet)

item_patterns = [
    path('<int:pk>/', views.item),
]

urlpatterns = [
    re_path(r'^api/', include([
        path('health/', views.health),
        path('auth/', include('allauth.headless.urls')),
        *router.urls,
        path('users/', include('users.urls', namespace='users')),
    ])),
    path('items/', include((item_patterns, 'items'))),
    # path('old/', views.old),
]
=== users/urls.py
from django.conf.urls import url
from django.views.decorators.csrf import csrf_exempt
from . import views

urlpatterns = [
    url(r'^feed/?$', csrf_exempt(views.feed)),
    url(r'^(?P<name>[-\\w]+)/photos/$', views.photos),
]
=== users/views.py
@require_POST
def feed(request):
    return None
`,
    ['ALL /api/health', 'ALL /api/orders', 'ALL /api/users/:name/photos', 'ALL /items/:pk', 'POST /api/users/feed'],
  ],
  [
    'Django, with applications named like tests, examples and build output, and a prefix from a method',
    `
=== shop/urls.py
from shop.settings import CONFIG
api_prefix = CONFIG.get_api_path()[1:] + '/v1/'
page_prefix = CONFIG.get_page_path()
urlpatterns = [
    path(api_prefix, include('examples.urls')),
    path(f'{page_prefix[1:]}/', include('shop.build.urls')),
    path('tests/', include('shop.tests.urls')),
]
folders = { page_prefix: list_files(os.path.join('shop', 'pages')) }
=== shop/config.py
class Config(dict):
    def get_api_path(self):
        return self.get('API_PATH', '/api')

    def get_page_path(self):
        return self.get('PAGE_PATH', '/pages')
=== shop/settings.py
CONFIG = load_config()
=== examples/urls.py
urlpatterns = [path('examples/', views.examples)]
=== shop/build/urls.py
urlpatterns = [path('builds/', views.builds)]
=== shop/tests/urls.py
from shop.views import show
urlpatterns = [path('<int:id>/', show)]
=== shop/views.py
def show(request, id):
    return None
=== shop/tests/other_urls.py
urlpatterns = [path('unused/', views.unused)]
=== samples/small/urls.py
urlpatterns = [path('sample/', views.sample)]
`,
    ['ALL /api/v1/examples', 'ALL /pages/builds', 'ALL /tests/:id'],
  ],
  [
    'FastAPI, with prefixes that a loop computes or that come from settings, and imported modules and lists',
    `
=== shop/main.py
import importlib
import os
from shop import users
from shop.lists import ROUTERS
from shop.settings import get_settings

app = FastAPI()
settings = get_settings()
base = os.environ.get('BASE') or '/v1'
for name in ['orders', 'carts']:
    module = importlib.import_module(f'shop.{name}')
    path = f'/{name}'
    app.include_router(module.router, prefix=base + path)
pages = {'/pages': users.pages}
for path, router in pages.items():
    app.include_router(router, prefix=path)
for router, prefix in ROUTERS:
    app.include_router(router, prefix=prefix)
app.include_router(users.admins, prefix=get_settings().admin_path)
app.include_router(users.guests, prefix=settings.guest_path)
=== shop/settings.py
class Settings(BaseSettings):
    admin_path: str = '/admin'
    guest_path: str = Field('/guest', env='GUEST_PATH')
=== shop/lists.py
from shop import stock
ROUTERS = [(stock.router, '/stock')]
=== shop/orders.py
router = APIRouter()
@router.get('/{id}')
def show(id): ...
=== shop/carts.py
router = APIRouter()
@router.post('/')
def add(): ...
=== shop/stock.py
router = APIRouter()
@router.get('/')
def all(): ...
=== shop/users.py
pages = APIRouter()
admins = APIRouter()
guests = APIRouter()
@pages.get('/a')
def page(): ...
@admins.get('/b')
def admin(): ...
@guests.get('/c')
def guest(): ...
`,
    ['GET /admin/b', 'GET /guest/c', 'GET /pages/a', 'GET /stock', 'GET /v1/orders/:id', 'POST /v1/carts'],
  ],
  [
    'Django, with classes in others, a package next to a module, and views that a function gets',
    `
=== shop/urls.py
from shop.tables import order_urls
from . import views
urlpatterns = order_urls('shop', views)
=== shop/tables.py
def order_urls(name, order_views):
    urls = [
        path('orders/', order_views.order_list),
        path('orders/<pk>/', order_views.OrderView.Row.as_view()),
    ]
    return urls
=== cart/urls.py
def order_urls(name, order_views):
    return [path('carts/', order_views.cart_list)]
urlpatterns = order_urls('cart', cart_views)
=== shop/views.py
=== shop/views/__init__.py
from .orders import *
=== shop/views/orders.py
class OrderView(APIView):
    def post(self, request): ...

    class Row(APIView):
        def put(self, request, pk): ...
        def delete(self, request, pk): ...

order_list = OrderView.as_view()
`,
    ['ALL /carts', 'DELETE /orders/:pk', 'POST /orders', 'PUT /orders/:pk'],
  ],
  [
    'FastAPI, with routers on routers of the same file, and an application on another',
    `
=== shop/main.py
from .api import api_router
app = FastAPI()
api = FastAPI()
api.include_router(api_router)
app.mount("/v1", app=api)
=== shop/api.py
from shop.orders import router as order_router
api_router = APIRouter()
shop_router = APIRouter(prefix="/{shop}")
shop_router.include_router(order_router, prefix="/orders")
api_router.include_router(shop_router, dependencies=[Depends(get_user)])
=== shop/orders.py
router = APIRouter()
@router.get("/{id}")
def show(id): ...
`,
    ['GET /v1/:shop/orders/:id'],
  ],
  [
    'Flask, with lists from other files, and functions that mount a router or add routes to it',
    `
=== shop/__init__.py
import shop.views as views
from .tables import ROUTES, blueprints

def add(app, blueprint, path='/v1'):
    app.register_blueprint(blueprint, url_prefix=path + '/shops')
    app.register_blueprint(blueprint, url_prefix=path)

views.orders.register_blueprint(views.items, url_prefix='/<int:order>/items')
add(app, views.orders)
def add_all(blueprints):
    for blueprint in blueprints:
        app.register_blueprint(blueprint, url_prefix='/v2')

add_all(blueprints)
api = Api(app, prefix='/v3')
for row in ROUTES:
    api.add_resource(*row)

def resource(*paths):
    def add(view):
        api.add_resource(view, *paths)
    return add
=== shop/views.py
orders = Blueprint('orders', __name__)
items = Blueprint('items', __name__)
carts = Blueprint('carts', __name__, url_prefix='/carts')
wishes = Blueprint('wishes', __name__, url_prefix='/wishes')

@orders.route('/orders')
def list_orders(): ...

@items.route('/')
def list_items(): ...

def add_lines(blueprint):
    blueprint.add_url_rule(u'/lines', view_func=list_lines, methods=[u'GET'])

add_lines(carts)
add_lines(wishes)
=== shop/users.py
users = Blueprint('users', __name__)

@users.route('/users')
def list_users(): ...
=== shop/tables.py
from .stock import Stock
from . import users

blueprints = [users.users]
ROUTES = [
    (Stock, '/stock/<sku>'),
]
=== shop/stock.py
from shop import resource

class Stock(Resource):
    def get(self, sku): ...

@resource('/offers')
class Offers(Base):
    def get(self): ...
`,
    [
      'GET /carts/lines',
      'GET /v1/:order/items',
      'GET /v1/orders',
      'GET /v1/shops/:order/items',
      'GET /v1/shops/orders',
      'GET /v2/users',
      'GET /v3/offers',
      'GET /v3/stock/:sku',
      'GET /wishes/lines',
    ],
  ],
  [
    'Flask-RESTX, with namespaces at their names and at other paths',
    `
=== shop/__init__.py
from .orders import orders
from .users import ns as users

bp = Blueprint('api', __name__, url_prefix='/v1')
api = Api(bp, title='Shop')
api.add_namespace(orders)
api.add_namespace(users, '/people')
stock = api.namespace('stock', description='Items')

@stock.route('/<sku>')
class Item(Resource):
    def get(self, sku): ...
=== shop/orders.py
orders = Namespace('orders')

@orders.route('/')
class Orders(Resource):
    def get(self): ...
=== shop/users.py
ns = Namespace('users', path='/users')

@ns.route('/<id>')
class User(Resource):
    def get(self, id): ...
`,
    ['GET /v1/orders', 'GET /v1/people/:id', 'GET /v1/stock/:sku'],
  ],
  [
    'Flask, with a path from the settings that a function gets, and classes with the same name',
    `
=== shop/__init__.py
from shop import api
from shop.admin import admin

def create_app():
    app = Flask(__name__)
    app.register_blueprint(admin, url_prefix=app.config['ADMIN'])
    app.register_blueprint(admin, url_prefix='/old')
    api.register(app, path=app.config.get('API'))
=== shop/settings.py
DEFAULTS = {
    'ADMIN': '/backoffice',
    'API': '/api',
}
=== shop/admin.py
admin = Blueprint('admin', __name__)

@admin.route('/users')
def users(): ...
=== shop/api/__init__.py
from shop.api import v1 as latest

def register(app, path):
    app.register_blueprint(latest.blueprint, url_prefix=f'{path}/v{int(latest.VERSION)}')
=== shop/api/v1.py
VERSION = 1.0
blueprint = Blueprint('v1', __name__)
api = Api(blueprint)

@api.route('/orders')
class Order(Resource):
    def get(self): ...

@api.route('/orders/<id>')
class Order(Resource):
    def delete(self, id): ...
`,
    ['DELETE /api/v1/orders/:id', 'GET /api/v1/orders', 'GET /backoffice/users', 'GET /old/users'],
  ],
  [
    'FastAPI, with functions that create the routes of several routers',
    `
=== shop/main.py
from .crud import create_router
from .users import users

app.include_router(create_router(Order, prefix='/orders'), prefix='/api')
app.include_router(create_router(Item, '/items'))
app.include_router(users)
=== shop/users.py
from .crud import add_routes
users = APIRouter(prefix='/users')
add_routes(users)
=== shop/stock.py
from .crud import add_routes
stock = APIRouter(prefix='/stock')
add_routes(stock)
=== shop/crud.py
def create_router(model, prefix):
    router = APIRouter(prefix=prefix)

    @router.get('/{id}')
    def show(id): ...

    return router

def add(router, path, handler, **options):
    router.add_api_route(path, handler, **options)

def add_routes(router):
    add(router, '/all', list_all, methods=['POST'])
`,
    ['GET /api/orders/:id', 'GET /items/:id', 'POST /stock/all', 'POST /users/all'],
  ],
  [
    'Tornado, with a parameter from another file that contains its slash',
    `
=== shop/pages.py
from tornado.web import RequestHandler
from .paths import path_regex

class Files(RequestHandler):
    def get(self, path): ...

handlers = [(r"/api/files%s/all" % path_regex, Files)]
=== shop/paths.py
path_regex = r"(?P<path>(?:(?:/[^/]+)+|/?))"
`,
    ['GET /api/files/:path/all'],
  ],
  [
    'Flask, with a class that adds the routes to its own blueprint',
    `
=== shop/main.py
from .app import api
api.add_resource(Orders, '/orders')

class Orders(Resource):
    def get(self): ...
=== shop/app.py
from .service import Service
app = Flask(__name__)
api = Service(app)
=== shop/service.py
class Service:
    def __init__(self, app):
        self.blueprint = Blueprint('api', __name__, url_prefix='/api')
`,
    ['GET /api/orders'],
  ],
  [
    'Flask-Classful, with methods that are named after their routes',
    `
=== shop/orders.py
from .base import ShopView

orders = Blueprint('orders', __name__)

class OrderView(ShopView):
    route_base = 'orders'

    def index(self): ...

    @route('/open', methods=['GET', 'POST'])
    def find(self): ...

    def _load(self): ...

OrderView.register(orders)

class Cache:
    def get(self, key): ...

Cache.register(app)
=== shop/base.py
from flask_classful import FlaskView

class ShopView(FlaskView):
    route_prefix = '/v1/<shop>/'

    def get(self, id, shop=None, **options): ...
=== shop/main.py
from .orders import orders
app.register_blueprint(orders, url_prefix='/api')
`,
    [
      'GET /api/v1/:shop/orders',
      'GET /api/v1/:shop/orders/:id',
      'GET /api/v1/:shop/orders/open',
      'POST /api/v1/:shop/orders/open',
    ],
  ],
  [
    'Pyramid, with views that name their routes',
    `
=== shop/routes.py
def includeme(config):
    config.add_route('order', '/orders/{id}')
    config.add_route('orders', pattern='/orders')
=== shop/views.py
@view_config(route_name='orders', request_method=('GET', 'POST'))
def orders(request): ...

@view_defaults(route_name='order')
class Order:
    @view_config(request_method='PUT')
    def edit(self): ...

    @view_config(route_name='orders')
    def all(self): ...

class Unknown:
    @view_config(request_method='PUT')
    def edit(self): ...

@view_config(route_name='unknown')
def unknown(request): ...

config.add_view(remove, route_name='order', request_method='DELETE')
`,
    ['ALL /orders', 'DELETE /orders/:id', 'GET /orders', 'POST /orders', 'PUT /orders/:id'],
  ],
  [
    'CherryPy, with pages below others',
    `
=== shop/main.py
import cherrypy
from .pages import Shop
cherrypy.tree.mount(Shop(), '/shop', config=config)
=== shop/pages.py
import cherrypy
from .orders import Orders

class Shop:
    orders = Orders()

    @cherrypy.expose
    def index(self): ...

    def find(self): ...
=== shop/orders.py
import cherrypy

class Orders(object):
    @cherrypy.expose
    @cherrypy.tools.allow(methods=['POST'])
    @requires(
        login,
    )
    def place(self): ...
`,
    ['ALL /shop', 'POST /shop/orders/place'],
  ],
  [
    'aiohttp, with an application below another',
    `
=== shop/main.py
from .admin import create_admin
from .users import routes

admin = create_admin(db)
app.add_subapp('/admin/', admin)
api = web.Application()
api.add_routes(routes)
app.add_subapp('/api', api)
=== shop/users.py
routes = web.RouteTableDef()

@routes.get('/users')
async def users(request): ...
=== shop/admin.py
from aiohttp import web

def create_admin(db):
    admin = web.Application()
    admin.router.add_get('/orders', list_orders)
    return admin
`,
    ['GET /admin/orders', 'GET /api/users'],
  ],
  [
    'FastAPI, with classes that create their routers',
    `
=== shop/main.py
from .orders import Orders
from .stock import Stock
from .users import Users

orders = Orders(db)
app.include_router(orders.router, prefix='/v1')
app.include_router(Users(db).router, prefix='/v2')

class Shop:
    def __init__(self, stock: Stock, db: Database):
        self.stock = stock
        app.include_router(self.stock, prefix='/v3')
=== shop/orders.py
class Orders:
    def __init__(self, db):
        self.router = APIRouter(prefix='/orders')
        self.router.add_api_route('/{id}', self.show, methods=['GET'])
=== shop/users.py
class Users:
    def __init__(self, db):
        self.router = ShopRouter(prefix='/users')
        self.add_routes()

    def add_routes(self):
        @self.router.get('/')
        def all(): ...
=== shop/stock.py
class Stock(ShopRouter):
    def add_routes(self):
        @self.router.get('/stock')
        def all(): ...
=== examples/main.py
@app.get('/example')
def example(): ...
`,
    ['GET /v1/orders/:id', 'GET /v2/users', 'GET /v3/stock'],
  ],
  [
    'Flask-RESTX, with an API that another function creates',
    `
=== shop/__init__.py
from .orders import orders
from .users import users

def start():
    app, api = create()
    for namespace in [orders]:
        api.add_namespace(namespace)
    api.add_namespace(users, '/people')

def create():
    app = Flask(__name__)
    api = Api(app, url_prefix=':8000', prefix='/v1')
    return app, api
=== shop/orders.py
orders = Namespace('orders')

@orders.route('/')
class Orders(Resource):
    def get(self): ...
=== shop/users.py
users = Namespace('users')

@users.route('/')
class Users(Resource):
    def get(self): ...
`,
    ['GET /v1/orders', 'GET /v1/people'],
  ],
  [
    'Django, with classes that have several paths, but not every method for each',
    `
=== shop/urls.py
from django.urls import path
from django.views.generic import TemplateView
from shop.views import ItemView, OrderList, OrderView

urlpatterns = [
    path('about/', TemplateView.as_view(template_name='about.html')),
    path('all/', OrderList.as_view()),
    path('<slug:shop>/orders/', OrderView.as_view()),
    path('<slug:shop>/orders/<int:pk>/', OrderView.as_view()),
    path('items/', ItemView.as_view(http_method_names=['post'])),
]
=== shop/views.py
class OrderList(ListView):
    def post(self, request):
        return self.get(request)

class OrderView(APIView):
    def get(self, request, shop, pk=None):
        return Response()

    def post(self, request, shop):
        return Response()

    def delete(self, request, shop: str, pk):
        return Response()

    @with_data
    def put(self, request, data):
        return Response()

class ItemView(APIView):
    def post(self, request):
        return Response()

    def patch(self, request):
        return Response()
`,
    [
      'DELETE /:shop/orders/:pk',
      'GET /:shop/orders',
      'GET /:shop/orders/:pk',
      'GET /about',
      'GET /all',
      'POST /:shop/orders',
      'POST /all',
      'POST /items',
      'PUT /:shop/orders',
      'PUT /:shop/orders/:pk',
    ],
  ],
  [
    'Django, with tables in packages and tuples, below a path that is only an example',
    `
=== shop/settings.py
# BASE_PATH = 'shop/'
=== shop/urls.py
import shop.stock.urls

patterns = [path('api/', include('shop.api')), path('stock/', include(shop.stock.urls))]
urlpatterns = [path(settings.BASE_PATH, include(patterns))]
=== shop/stock/urls.py
item_urls = ([path('items', views.items)], 'items')
urlpatterns = [path('all/', include(item_urls))]
=== shop/api/__init__.py
from .urls import urlpatterns
=== shop/api/urls.py
from .tables.orders import urls as order_urls
urlpatterns = [path('orders/', include(order_urls))]
=== shop/api/tables/orders.py
urls = [path('open', views.orders)]
`,
    ['ALL /api/orders/open', 'ALL /stock/all/items'],
  ],
  [
    'Django, with applications in a folder of their own, and long lines',
    `
=== shop/urls.py
urlpatterns = [path('orders/', include('orders.urls'))]
=== apps/orders/urls.py
from . import views
urlpatterns = [re_path(r'^(?P<pk>[0-9]+)/' r'pay/$', views.pay)]
=== apps/orders/views.py
@api_view(['POST'])
@permission_classes(
    (IsAuthenticated, IsOwner)
)
def pay(request, pk):
    pass
`,
    ['POST /orders/:pk/pay'],
  ],
  [
    'Django, with a table that mounts its own module',
    `
=== shop/urls.py
from orders.urls import api_urls
urlpatterns = [path('help', views.help)] + api_urls
=== orders/urls.py
api_urls = [path('api/', include('orders.urls'))]
urlpatterns = [path('orders', views.orders)]
`,
    ['ALL /api/orders', 'ALL /help'],
  ],
  [
    'Django, with tables that a loop mounts, and functions that return them',
    `
=== shop/urls.py
tables = [{'path': r'^api/', 'urls': 'shop.orders.urls'}]
apps = [{'path': 'map/', 'app': 'shop.map', 'include': {'module': '{app}.urls', 'namespace': 'map'}}]
urlpatterns = []
for table in tables:
    urlpatterns.append(re_path(table['path'], include(table['urls'])))
for app in apps:
    module = app['include'].pop('module')
    module = module.format(**app)
    urlpatterns.append(path(app['path'], include(module, **app['include'])))
=== shop/orders/urls.py
from . import views
def order_urls(views):
    """Returns the table."""
    if settings.ORDERS:
        return [path(('orders/'), views.order_list), path('orders/open/', views.open_orders)]
    return []
urlpatterns = order_urls(views)
=== shop/orders/views.py
class OrderList(ListCreateAPIView):
    pass
order_list = OrderList.as_view()
def open_orders(request):
    pass
=== shop/map/urls.py
from . import views
from .tables import map_urls
urlpatterns = map_urls(views)
=== shop/map/tables.py
def map_urls(views):
    return [path('places/', views.places)]
=== shop/admin.py
class OrderAdmin(ModelAdmin):
    def get_urls(self):
        return [path('pay/', self.pay)] + super().get_urls()
`,
    ['ALL /api/orders/open', 'ALL /map/places', 'GET /api/orders', 'POST /api/orders'],
  ],
  [
    'Django, with prefixes from the settings of one of several programs, and with a default',
    `
=== shop/urls.py
API = settings.API_PREFIX.strip('/')
FILES = getattr(settings, 'FILES_ROOT', 'files/')
urlpatterns = [
    path(f'{API}/orders', views.orders),
    path(FILES, include([path('images', views.images)])),
]
=== shop/settings.py
API_PREFIX = '/api/shop/'
=== docker/settings.py
API_PREFIX = '/api'
`,
    ['ALL /api/shop/orders', 'ALL /files/images'],
  ],
  [
    'Django, with all views of a module, and paths from a function with a comprehension',
    `
=== shop/urls.py
from shop import help
from shop.views import *
def item_urls(prefix):
    return [re_path(rf'^{prefix}/{kind}/$', view) for kind, view in [('new', new_items), ('sold', sold_items)]]
urlpatterns = [
    path('orders/', OrderList.as_view()),
    path('shop/', include([*item_urls('items')])),
    path('help/', help),
]
=== shop/views.py
class OrderList(APIView):
    def post(self, request): ...
=== shop/help.py
def show(request): ...
`,
    ['ALL /help', 'ALL /shop/items/new', 'ALL /shop/items/sold', 'POST /orders'],
  ],
  [
    'Django, with views that are registered for a model of NetBox',
    `
=== shop/urls.py
urlpatterns = [path('shop/', include('orders.urls'))]
=== orders/urls.py
urlpatterns = [
    path('orders/', include(get_model_urls('orders', 'order', detail=False))),
    path('orders/<int:pk>/', include(get_model_urls(app_label='orders', model_name='order'))),
]
=== orders/views.py
@register_model_view(Order, 'list', path='', detail=False)
class OrderList(View):
    def get(self, request): ...

@register_model_view(model=Order, name='pay')
class OrderPayment(View):
    def post(self, request, pk): ...
`,
    ['GET /shop/orders', 'POST /shop/orders/:pk/pay'],
  ],
  [
    'Django, with nested routers, and functions that get a router',
    `
=== shop/urls.py
from django.urls import include, path
from rest_framework_nested import routers
from orders.urls import add_order_routes
from shop.views import ShopViewSet

api = routers.DefaultRouter()
api.register('shops', ShopViewSet)
api.register('bills', BillViewSet, [routers.Nested('lines', LineViewSet)])
api.register('users', UserViewSet) \\
    .register('carts', CartViewSet, parents_query_lookups=['user'])
items = routers.NestedSimpleRouter(api, r'shops', lookup='shop')
items.register('items', ItemViewSet)
add_order_routes(api)

urlpatterns = [
    path('{}api/'.format(settings.PREFIX), include(api.urls)),
    path('api/', include(items.urls)),
]
=== shop/views.py
class ShopViewSet(ReadOnlyModelViewSet):
    lookup_field = 'slug'
=== orders/urls.py
def add_order_routes(router):
    router.register('orders', OrderViewSet)
`,
    [
      'ALL /api/bills',
      'ALL /api/bills/:bill_pk/lines',
      'ALL /api/orders',
      'ALL /api/shops/:shop_slug/items',
      'ALL /api/users',
      'ALL /api/users/:parent_lookup_user/carts',
      'GET /api/shops',
      'GET /api/shops/:slug',
    ],
  ],
  [
    'Go, with several functions in a file that take a router',
    `
=== go.mod
module shop
=== main.go
package main
import (
	"github.com/gin-gonic/gin"
	"shop/orders"
)
func main() {
	r := gin.Default()
	v1 := r.Group("/v1")
	orders.Open(v1.Group("/open"))
	orders.Register(auth, v1.Group("/orders"))
}
=== orders/routes.go
package orders
import (
	"github.com/gin-gonic/gin"
	"shop/orders/items"
)
func Open(r *gin.RouterGroup) {
	r.GET("/", list)
}
func Register(auth gin.HandlerFunc, r *gin.RouterGroup) {
	r.GET("/", list)
	items.Register(r)
}
func Health(r *gin.Engine) {
	r.GET("/health", check)
}
=== orders/items/routes.go
package items
import "github.com/gin-gonic/gin"
func Register(r *gin.RouterGroup) {
	r.GET("/items", list)
}
`,
    ['GET /health', 'GET /v1/open', 'GET /v1/orders', 'GET /v1/orders/items'],
  ],
  [
    'Go, with functions of a file that return routers of different packages',
    `
=== go.mod
module shop
=== main.go
package main
func main() {
	r := chi.NewRouter()
	r.Mount("/orders", CreateOrders())
	r.Mount("/shops", CreateShops())
}
=== wire.go
package main
import (
	"shop/orders"
	"shop/shops"
)
func CreateOrders() *orders.Router {
	router := orders.New(open())
	return router
}
func CreateShops() *shops.Router {
	router := shops.New(open())
	return router
}
=== orders/api.go
package orders
func New(db DB) *Router {
	r := &Router{}
	r.Handler = r.routes()
	return r
}
func (o *Router) routes() http.Handler {
	r := chi.NewRouter()
	r.Get("/open", list)
	return r
}
=== shops/api.go
package shops
import "github.com/go-chi/chi/v5"
func New(db DB) *Router {
	r := chi.NewRouter()
	r.Get("/near", list)
	return r
}
`,
    ['GET /orders/open', 'GET /shops/near'],
  ],
  [
    'Go, with types that each add their routes in a loop',
    `
=== go.mod
module shop
=== main.go
package main
func main() {
	r := gin.Default()
	api := r.Group("/api")
	for _, each := range routers.All {
		each.Register(api)
	}
}
=== routers/orders.go
package routers
func (o Orders) Register(r *gin.RouterGroup) {
	r.GET("/orders", list)
}
=== routers/shops.go
package routers
func (s *Shops) Register(r *gin.RouterGroup) {
	r.Group("/shops").
		GET("/", list).
		POST("/", add)
}
`,
    ['GET /api/orders', 'GET /api/shops', 'POST /api/shops'],
  ],
  [
    'Go, with listed functions that a loop calls with the router, and one that is given after a struct',
    `
=== go.mod
module shop
=== main.go
package main
var admin = map[string]func(*gin.RouterGroup){
	"users": users,
}
func main() {
	r := gin.Default()
	for _, add := range admin {
		add(r.Group("/admin"))
	}
	routers.Start(r)
	api := r.Group("/api")
	carts := NewCarts(Config{
		Limit: 10,
	}, api)
	carts.Setup()
}
=== users.go
package main
func users(r *gin.RouterGroup) {
	r.GET("/users", list)
}
=== carts.go
package main
func NewCarts(config Config, r *gin.RouterGroup) *Carts {
	return &Carts{config, r}
}
func (c *Carts) Setup() {
	c.r.GET("/carts", list)
}
=== routers/routers.go
package routers
var setups = make([]func(*gin.RouterGroup), 0)
func Start(r *gin.Engine) {
	v1 := r.Group("/v1")
	for _, setup := range setups {
		setup(v1)
	}
}
=== routers/orders.go
package routers
func init() {
	setups = append(setups, orders)
}
func orders(r *gin.RouterGroup) {
	r.GET("/orders", list)
}
`,
    ['GET /admin/users', 'GET /api/carts', 'GET /v1/orders'],
  ],
  [
    'Go, with a Huma API that a function creates on a group, and registered functions that get it',
    `
=== go.mod
module shop
=== main.go
package main
import "shop/routes"
func main() {
	e := echo.New()
	serve(e, e.Group("/api/v2"))
}
func serve(e *echo.Echo, group *echo.Group) {
	api := routes.NewAPI(e, group)
	routes.Start(api)
}
=== routes/api.go
package routes
var all []func(huma.API)
func Add(register func(huma.API)) {
	all = append(all, register)
}
func Start(api huma.API) {
	for _, register := range all {
		register(api)
	}
}
=== routes/orders.go
package routes
func init() { Add(RegisterOrders) }
func RegisterOrders(api huma.API) {
	Register(api, huma.Operation{Method: http.MethodGet, Path: "/orders"}, list)
	addExport[Order](api, "orders")
}
func addExport[T any](api huma.API, name string) {
	Register(api, huma.Operation{Method: http.MethodPost, Path: "/export/" + name}, export)
}
`,
    ['GET /api/v2/orders', 'POST /api/v2/export/*'],
  ],
  [
    'Go, with functions that get the router as values, as closures or through a struct',
    `
=== go.mod
module shop
=== main.go
package main
import "shop/orders"
type Routers struct {
	API *gin.RouterGroup
}
func main() {
	serve(orders.Routes)
	http.Handle("/old/", orders.Old(db))
}
func serve(all ...func(*gin.RouterGroup)) {
	r := gin.Default()
	api := group(r)
	api.GET("/health", health)
	for _, add := range all {
		add(r.Group("/v1"))
	}
	shops := func(g *gin.RouterGroup) {
		g.GET("/shops", list)
	}
	shops(r.Group("/all"))
	users(Routers{API: r.Group("/v2")})
}
func group(r *gin.Engine) *gin.RouterGroup {
	return r.Group("/api")
}
func users(all Routers) {
	all.API.GET("/users", list)
}
=== carts.go
package main
import "github.com/gin-gonic/gin"
func (s *Server) carts() {
	s.all.API.GET("/carts", list)
}
=== orders/orders.go
package orders
import "net/http"
func Routes(r *gin.RouterGroup) {
	r.GET("/orders", list)
}
func Old(db DB) http.Handler {
	mux := http.NewServeMux()
	mux.HandleFunc("GET /old/orders", list)
	return mux
}
`,
    ['GET /all/shops', 'GET /api/health', 'GET /old/orders', 'GET /v1/orders', 'GET /v2/carts', 'GET /v2/users'],
  ],
  [
    'Go, with methods that take a path, also if nobody calls them',
    `
=== go.mod
module shop
=== main.go
package main
func main() {
	api := &builder{Router: httprouter.New()}
	api.registerOrders("/v1/orders")
}
=== builder.go
package main
import "net/http"
func (b *builder) registerOrders(path string) {
	b.HandlerFunc(http.MethodGet, path, list)
}
func (b *builder) registerShops(path string) {
	b.HandlerFunc(http.MethodGet, path, list)
}
`,
    ['GET /v1/orders'],
  ],
  [
    'Go, with methods of several types that take a router',
    `
=== go.mod
module shop
=== main.go
package main
import (
	"github.com/go-chi/chi/v5"
	"shop/shops"
)
func main() {
	r := chi.NewRouter()
	r.Route("/orders", newOrderHandler(db, log).Routes)
	r.Route("/shops", shops.NewHandler(db).Routes)
	r.Route("/v1", func(r chi.Router) {
		modules.usersHandler.Routes(r)
	})
	r.Get(cartsPath, carts)
}
=== orders.go
package main
import "github.com/go-chi/chi/v5"
func (h orderHandler) Routes(r chi.Router) {
	r.Get("/", h.list)
}
=== paths.go
package main
func setPaths(base string) {
	cartsPath = path.Join(base, "carts")
}
=== shops/handler.go
package shops
import "github.com/go-chi/chi/v5"
func (h Handler) Routes(r chi.Router) {
	r.Get("/", h.list)
}
=== users/handler.go
package users
import "github.com/go-chi/chi/v5"
func (h *Handler) Routes(r chi.Router) {
	r.Get("/users", h.list)
}
`,
    ['GET /carts', 'GET /orders', 'GET /shops', 'GET /v1/users'],
  ],
  [
    'Go, with a handler that another package creates, behind middleware',
    `
=== go.mod
module shop
=== main.go
package main

import (
	"net/http"
	"shop/orders"
)

func main() {
	mux := http.NewServeMux()
	api, err := orders.New(db)
	mux.Handle("/orders/", http.StripPrefix("/orders", auth(api)))
}
=== orders/orders.go
package orders

import "net/http"

func New(db *DB) (*Orders, error) {
	o := &Orders{ServeMux: http.NewServeMux()}
	o.HandleFunc("GET /open", o.list)
	return o, nil
}
`,
    ['GET /orders/open'],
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
    "Go, with routers that methods return, and with the application's own function for routes",
    `
=== go.mod
module shop
=== main.go
package main
import (
	"github.com/go-chi/chi/v5"
	"shop/orders"
	"shop/shops"
)
func main() {
	r := chi.NewRouter()
	r.Route("/api", func(r chi.Router) {
		r.Mount("/orders", orders.Service{
			DB: db,
		}.Routes())
	})
	shops.Serve(s.Router())
}
func (s *Server) Router() *mux.Router {
	return mux.NewRouter().PathPrefix("/v1").Subrouter()
}
=== shops/shops.go
package shops
import "github.com/gorilla/mux"
func Serve(r *mux.Router) {
	r.HandleFunc("/shops", list)
}
=== orders/orders.go
package orders
import "github.com/go-chi/chi/v5"
func (s Service) Routes() chi.Router {
	r := chi.NewRouter()
	r.Get("/", s.list)
	r.Mount("/items", ItemService{
		DB: s.DB,
	}.Routes())
	return r
}
=== orders/items.go
package orders
import "github.com/go-chi/chi/v5"
func (s ItemService) Routes() chi.Router {
	r := chi.NewRouter()
	r.Get("/{id}", s.show)
	return r
}
=== users/users.go
package users
import "shop/api"
func Init() {
	api.HandleFunc("api/users", list)
}
`,
    ['ALL /api/users', 'ALL /v1/shops', 'GET /api/orders', 'GET /api/orders/items/:id'],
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
