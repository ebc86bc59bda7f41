/*
 * Feeds small programs, each written as one string, to the route finder and compares what it
 * reports with the routes a reader would expect. routesIn cuts the string into files held in a Map
 * and builds the lookup functions that typescriptRoutesOf asks for, so the file texts come from
 * memory. routesOf turns its results into strings such as "GET /shops", without duplicates and in
 * sorted order, and the large table of cases compares whole lists of them. The tests after the
 * table cover the file a route is placed in, a folder of 500 modules, code that is costly to
 * follow, and modules that export names in a circle. Each call builds its own Map, so tests share
 * no state and can run in any order.
 */
import { expect, test } from 'vitest'
import { createResolver } from '../resolve.ts'
import { modulesIn } from './modules.ts'
import { typescriptProgram, typescriptRoutesOf } from './routes.ts'
import { translateScript } from './translate.ts'

/** Runs these files. Each starts with a line "=== path". */
function routesIn(program: string) {
  // With the m flag, ^ matches at the start of each line, so a marker counts only there and a
  // comparison such as "kind === Kind.Open" stays part of its file. The first piece is whatever
  // stands before the first marker, which is just a line break in these programs, and slice(1)
  // drops it. For example, "\n=== a.ts\nx\n=== b.ts\ny\n" splits into "\n", "a.ts\nx\n" and
  // "b.ts\ny\n", and the last two remain. A string without a marker gives no files at all, and
  // text before the first marker is lost without an error.
  const parts = program.split(/^=== /m).slice(1)
  // Splits each piece at its first line break into a path and a text. The s flag lets the dot
  // match line breaks, so the group takes all the rest, and split puts captured groups into its
  // result: "a.ts\nx\ny\n" gives "a.ts", "x\ny\n" and a last empty string, which the limit of 2
  // cuts off. The cast is needed because split is typed as string[], while Map wants pairs. A
  // piece without a line break would give only a path and leave its text undefined. If a path
  // occurs twice, the later text wins.
  const texts = new Map(parts.map((file) => file.split(/\n(.*)/s, 2) as [string, string]))
  // A path that is not in the program reads as an empty file instead of undefined, so the
  // functions below can search or translate the result without a check of their own. It also
  // covers a piece that had a path but no line break after it. A misspelled path in a test
  // therefore doesn't throw here. It shows up only as a route that is missing from the result.
  const textOf = (file: string) => texts.get(file) ?? ''
  // Holds the paths of all files, not just scripts, because many cases depend on others: a
  // serverless.yml that names functions, a schema.json with the plural name of a type, a
  // tsconfig.json with a base folder. It is also what createResolver gets to look for imported
  // files, so a module that is left out of the program can't be found through it. The paths are
  // kept exactly as the markers write them, without a leading "./".
  const all = new Set(texts.keys())
  // Keeps paths that end in .js, .jsx, .ts or .tsx. The $ matters: without it, "plugin.json" would
  // match through its ".js" and be handled as code. Names such as default.json5, template.yaml and
  // swagger.yaml fall out too, and can be reached only through the full set and textOf. A Set has
  // no filter method, which is why it is spread into an array first. The order of the program is
  // preserved, so the lists that are made from this one have a fixed order in each run.
  const scripts = [...all].filter((file) => /\.[jt]sx?$/.test(file))
  // Offers the program through functions instead of plain data, so the route finder asks for just
  // the files that it needs. Its files property is narrower than the list of scripts: it has those
  // whose text, not path, matches the pattern in typescriptProgram.ere. The pattern becomes a
  // RegExp without flags, so ^ and $ in it would stand for the ends of the whole text rather than
  // of a line. A script that doesn't match can still be reached by an import, by its path or
  // through filesWith. What modulesIn returns is JSON text, so it is parsed before it is handed
  // on.
  return typescriptRoutesOf({
    all,
    files: scripts.filter((file) => new RegExp(typescriptProgram.ere).test(textOf(file))),
    textOf,
    // Translates the file anew for each call, since nothing is cached here. The path goes along
    // with the text, so the extension is at hand where the syntax depends on it: "<Order>value" is
    // a type assertion in a .ts file, while "<Layout>" opens an element in a .jsx file, and the
    // case about unusual syntax has both. For an unknown path, the text to translate is empty.
    codeOf: (file) => translateScript(file, textOf(file)),
    resolve: createResolver(all, textOf),
    // Finds scripts by a plain, case-sensitive search for text, where one of the names is enough.
    // It knows nothing of syntax, so it also returns files that have the name in a comment or
    // inside a longer word: "orders" finds a file that only has "ordersRouter". The result is thus
    // a list of candidates, not a proof that a file uses the name. An empty list of names finds
    // nothing, because some is false for it, while an empty name would find each script. YAML and
    // JSON files are not searched.
    filesWith: (names) => scripts.filter((file) => names.some((name) => textOf(file).includes(name))),
    modulesIn: (file) => JSON.parse(modulesIn(textOf(file))),
  })
}

/**
 * Reduces the results to what the cases compare: root, which holds the method here, and the path
 * from field. A setting whose value is unknown stands between bars at the start of a path, and
 * pathOf cuts it off together with the slash behind it, then puts one slash back. So
 * "/|config.base|/orders" becomes "/orders", "/|config.base|" becomes "/", and "/orders" stays as
 * it is. The pattern is tied to the start, so bars further back in a path would stay and show up
 * in a failed comparison. The file of a route is lost here, so tests that need it call routesIn.
 */
function routesOf(program: string): string[] {
  // Unknown settings are dropped later.
  const pathOf = (field: string) => field.replace(/^\/\|[^|]*\|\/?/, '/')
  // The Set works on the finished strings, so routes that differ only in an unknown setting at the
  // start, or that are found in two ways, count once. The cases therefore can't tell how often a
  // route was found. sort compares character codes, and the expected lists have to follow that
  // order: methods come first, as in DELETE, GET, PATCH, POST, PUT, then "/" alone before longer
  // paths, and "/orders" before "/orders/:id". A list that is written in another order must be
  // sorted as well, as the Moleculer case does with its own.
  return [...new Set(routesIn(program).map(({ root, field }) => `${root} ${pathOf(field)}`))].sort()
}

// Each row has a title, a program and the expected routes, and %s puts the title into the name of
// the test. toEqual compares whole lists, so a surplus route fails like a missing one. That is how
// rows show what must not count, such as axios.put('/sent'). In the first row, shops is "/shops",
// shop adds ":shopId" and orders adds "orders", which gives "POST /shops/:shopId/orders". The
// programs are template strings: their own backticks and "${" need a backslash, and each backslash
// must be doubled, or the text that is read differs from what was meant.
test.each([
  [
    'Express, with paths that are built from each other',
    `
=== paths.ts
import { path } from 'static-path'
const shops = path('/shops')
const shop = shops.path(':shopId')
export default { shops: { index: shops, show: shop, orders: { index: shop.path('orders') } } }
=== app.ts
import express from 'express'
import paths from './paths'
const app = express()
app.get(paths.shops.index(), list)
app.get(paths.shops.show.pattern, show)
app.post(paths.shops.orders.index.pattern, place)
`,
    ['GET /shops', 'GET /shops/:shopId', 'POST /shops/:shopId/orders'],
  ],
  [
    'Express, with functions that take the router, and a prefix from the settings',
    `
=== src/app.ts
import express from 'express'
import config from './config'
import routes from './api'
import shops from './shops'
const app = express()
const others = { '/shops': shops }
app.use(express.json())
app.use(config.api.prefix, routes())
for (const [path, router] of Object.entries(others)) app.use(path, router)
=== src/shops.ts
import { Router } from 'express'
const shops = Router()
shops.get('/:id', show)
export default shops
=== src/config.ts
export default { api: { prefix: '/api' }, logs: { prefix: 'shop-' } }
=== src/api/index.ts
import { Router } from 'express'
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
import { Router } from 'express'
const route = Router()
export default (app: Router) => {
  app.use('/orders', route)
  route
    .route('/:id')
    .get(show)
    .delete(remove)
}
=== src/api/users.ts
import { Router } from 'express'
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
const express = require('express')
const app = express()
const routes = require('./routes')
app.use('/v1', routes.api)
=== src/routes/index.js
module.exports = require('./api')
=== src/routes/api.js
const express = require('express')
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
const express = require('express')
const PATH = '/open'
module.exports = express.Router()
  .get('/', list)
  .get(
    \`\${PATH}/:id\`,
    list,
  )
=== src/routes/stock.js
const { Router } = require('express')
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
const express = require('express')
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
import express from 'express'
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
const express = require('express')
const api = require('./api')
const auth = require('./auth')
function start() {
  const app = express()
  auth.init(app)
  app.use('/api', api.init())
}
=== src/api.js
const express = require('express')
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
const express = require('express')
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
const express = require('express')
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
import express from 'express'
import { carts, orders, shops } from './routes'
const app = express()
app.use('/orders', orders())
app.use('/carts', carts())
app.use(shops)
=== src/routes.ts
import { Router } from 'express'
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
    'Hono, with route descriptions that functions add to a router',
    `
=== src/index.ts
import { Hono } from 'hono'
import { shops } from './shops'
const app = new Hono().basePath('/api')
const routes = app.get('/health', (c) => c.text('ok')).route('/shops', shops)
=== src/shops/index.ts
import { OpenAPIHono } from '@hono/zod-openapi'
import { showShop } from './show'
export const shops = new OpenAPIHono<{ Variables: Variables }>()
showShop(shops)
=== src/shops/show.ts
import { createRoute } from '@hono/zod-openapi'
const route = createRoute({ method: 'get', path: '/{id}', responses: {} })
export const showShop = (api: typeof shops) => api.openapi(route, async (c) => c.json(await find(c)))
`,
    ['GET /api/health', 'GET /api/shops/:id'],
  ],
  [
    'Fastify, with plugins inline, in other files and in a folder',
    `
=== src/app.ts
import autoload from '@fastify/autoload'
import Fastify from 'fastify'
import { join } from 'node:path'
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
    ['GET /health', 'GET /shops/:id', 'GET /v1/orders'],
  ],
  [
    'Fastify, with plugins from a module of modules, and one that is written where it is used',
    `
=== src/app.ts
import Fastify from 'fastify'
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
import { Hono } from 'hono'
import files from './src/files'
const v1 = new Hono().route('/files', files)
export default new Hono().basePath('/api').route('/v1', v1).route('/files', files)
=== src/files.ts
import { Hono } from 'hono'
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
import { Hono } from 'hono'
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
import { Hono } from 'hono'
export default (app: Hono) => app.get('/orders', list)
`,
    ['GET /api/health', 'GET /api/orders'],
  ],
  [
    'Express, with a class for each router',
    `
=== src/app.ts
import express from 'express'
import { Api } from './api'
express().use(config.base, new Api(config).router)
=== src/controller.ts
import { Router } from 'express'
export class Controller {
  readonly router = Router()
  get(path: string, handler: Handler) {
    this.route({ method: 'get', path, handler })
  }
  route(options: Options) {
    this.router[options.method](options.path, isUser, options.handler)
  }
  use(path: string, router: Router) {
    this.router.use(path, router)
  }
}
=== src/api.ts
import { Controller } from './controller'
import { Orders } from './orders'
const PATH = '/features'
const PATH_ONE = \`\${PATH}/:id\`
export class Api extends Controller {
  constructor(config) {
    super(config)
    this.use('/orders', new Orders(config)
      .router)
    this.get(PATH_ONE, this.show)
  }
}
=== src/orders.ts
import { Controller } from './controller'
export class Orders extends Controller {
  constructor(config) {
    super(config)
    this.route({ method: 'get', path: '', handler: this.list })
  }
}
`,
    ['GET /features/:id', 'GET /orders'],
  ],
  [
    'Express, with routers that loops mount, also those of a list from another file',
    `
=== shop/src/app.ts
import express from 'express'
import orders from './orders'
import users from './users'
const app = express()
const routes = [{ path: '/orders', router: orders }, { path: '/users', router: users }]
for (const { path, router } of routes) app.use(\`/api\${path}\`, router)
=== shop/src/orders.ts
import { Router } from 'express'
const router = Router()
router.get('/:id', show)
export default router
=== shop/src/users.ts
import { Router } from 'express'
const router = Router()
for (const path of ['/:id', '/:id/name']) router.get(path, show)
export default router
=== stock/src/server.ts
import { App } from './app'
import { Items } from './items'
new App([new Items()])
=== stock/src/app.ts
import express from 'express'
export class App {
  app: express.Application
  constructor(routes: Routes[]) {
    this.app = express()
    routes.forEach((route) => {
      this.app.use('/v1', route.router)
    })
  }
}
=== stock/src/items.ts
import { Router } from 'express'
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
import express, { Router } from 'express'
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
import { Router } from 'express'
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
    'Express, with a list of routers in another file, and with paths that are named after files',
    `
=== shop/app.ts
import express from 'express'
import { routes } from './routes'
const app = express()
routes.forEach((route) => app.use(\`/api\${route.path}\`, route.router))
=== shop/routes/index.ts
import orders from './orders'
export const routes = [{ path: '/orders', router: orders }]
=== shop/routes/orders.ts
import { Router } from 'express'
const router = Router()
router.get('/:id', show)
export default router
=== stock/app.js
const fs = require('fs')
const app = require('express')()
fs.readdirSync('./items').forEach((file) => {
  const name = file.replace('.js', '')
  app.use(\`/v1/\${name}\`, require(\`./items/\${file}\`))
})
app.use('/v2', require(\`./plugins/\${config.plugin}\`))
=== stock/plugins/search.js
module.exports = require('express').Router().get('/search', search)
=== stock/items/books.js
const { Router } = require('express')
const router = Router()
router.get('/:id', show)
module.exports = router
`,
    ['GET /api/orders/:id', 'GET /v1/books/:id', 'GET /v2/search'],
  ],
  [
    'Express, with classes whose getters create the routers, and hapi with a prefix for several plugins',
    `
=== src/app.ts
import { Router } from 'express'
import { Orders } from './orders'
class App {
  static paths = { orders: '/api/orders' }
  static get routes() {
    const router = Router()
    router.use(this.paths.orders, Orders.routes)
    return router
  }
}
=== src/orders.ts
import { Router } from 'express'
export class Orders {
  static get routes(): Router {
    const router = Router()
    router.get('/:id', show)
    return router
  }
}
=== stock/server.ts
import Hapi from '@hapi/hapi'
import { items } from './items'
const server = Hapi.server({ port: 3000 })
server.route(withoutDrafts(Object.keys(config.shops).map((shop) => ({ method: 'GET', path: \`/shops/\${shop}\`, handler: list }))))
await server.register([{ plugin: items, options: { db } }], { routes: { prefix: '/v1' } })
await server.register({ plugin: require(\`./plugins/\${name}\`), routes: { prefix: '/v2' } })
=== stock/plugins/books.ts
export const plugin = { name: 'books', register: (server) => server.route({ method: 'GET', path: '/books', handler: list }) }
=== stock/items.ts
export const items = { name: 'items', register: (server) => server.route({ method: 'GET', path: '/items/{path*}', handler: list }) }
`,
    ['GET /api/orders/:id', 'GET /shops/*', 'GET /v1/items/*', 'GET /v2/books'],
  ],
  [
    'Express, with functions that get a prefix or put a name into it',
    `
=== src/app.ts
import express from 'express'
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
    ['GET /api/orders', 'GET /books/:id'],
  ],
  [
    'Express, without a router that is only mounted in a comment, unless another file imports it',
    `
=== src/server.js
// const hooks = require('./routes/hooks')
// const users = require('./routes/users')
const express = require('express')
const app = express()
app.get('/health', check)
// app.use('/hooks', isUser, hooks)
// app.use('/users', users)
start(app)
=== src/start.js
const all = { users: require('./routes/users') }
=== src/routes/hooks.js
const { Router } = require('express')
module.exports = Router().get('/hooks', list)
=== src/routes/users.js
const { Router } = require('express')
module.exports = Router().get('/users', list)
=== src/routes/orders.js
const { Router } = require('express')
module.exports = Router().get('/orders', list)
`,
    ['GET /health', 'GET /orders', 'GET /users'],
  ],
  [
    'Express, without a router whose neighbors are imported, and without compiled files next to their sources',
    `
=== src/app.ts
import express from 'express'
import orders from './routes/orders.js'
import shops from './routes/shops.js'
const app = express()
app.use('/orders', orders)
app.use('/shops', shops)
=== src/routes/orders.ts
import { Router } from 'express'
export default Router().get('/:id', show)
=== src/routes/orders.js
import { Router } from 'express'
export default Router().get('/:id', show)
=== src/routes/shops.ts
import { Router } from 'express'
export default Router().get('/:id', show)
=== src/routes/old/index.ts
import { Router } from 'express'
export default Router().get('/old', show)
`,
    ['GET /orders/:id', 'GET /shops/:id'],
  ],
  [
    'Express, with routers as handlers, and a table of functions for each method',
    `
=== app.ts
import express, { Router } from 'express'
const app = express()
const chain = (functions) => {
  const router = Router()
  functions.forEach((each) => router.use(each))
  return router
}
app.get('/search', chain([parse, search]))
const table = { '/orders': { getCall: list, postCall: add }, '/shops': { getCall: list }, '/users': { ...users } }
for (const [path, calls] of Object.entries(table)) {
  if ('getCall' in calls) app.get(path, calls.getCall)
  if ('postCall' in calls) app.post(path, calls.postCall)
}
`,
    ['GET /orders', 'GET /search', 'GET /shops', 'GET /users', 'POST /orders', 'POST /users'],
  ],
  [
    'Feathers, with the methods that each service has, and Egg, with those of a controller',
    `
=== chat/app.ts
import { feathers } from '@feathersjs/feathers'
import { koa } from '@feathersjs/koa'
import { users } from './users'
const app = koa(feathers())
app.configure(users)
app.use('/messages', { async find() {}, async get(id) {} })
=== chat/users.ts
import { KnexService } from '@feathersjs/knex'
class UserService extends KnexService {}
export const users = (app) => {
  app.use('users', new UserService(), { methods: ['create', 'remove'] })
}
=== app/router.js
module.exports = (app) => {
  const { router, controller } = app
  router.resources('orders', '/api/orders', isUser, controller.admin.orderLines)
}
=== app/controller/admin/order_lines.js
const { Controller } = require('egg')
module.exports = class extends Controller {
  async index() {}
  async destroy() {}
}
`,
    [
      'DELETE /api/orders/:id',
      'DELETE /users/:id',
      'GET /api/orders',
      'GET /messages',
      'GET /messages/:id',
      'POST /users',
    ],
  ],
  [
    'a table whose rows choose the method, and routers that others apply',
    `
=== app.js
const restify = require('restify')
const { Router } = require('restify-router')
const app = restify.createServer()
const routes = [{ method: 'get', path: '/a' }, { method: 'remove', path: '/b' }, { method: 'other', path: '/c' }]
for (const { method, path } of routes) {
  switch (method) {
    case 'read':
    case 'get':
      app.get(path, list)
      break
    case 'remove':
      app.del(path, list)
      break
    default:
      app.opts(path, list)
  }
}
const orders = new Router()
orders.get('/orders', list)
orders.applyRoutes(app, '/v1')
`,
    ['DELETE /b', 'GET /a', 'GET /v1/orders', 'OPTIONS /c'],
  ],
  [
    'AdonisJS, with groups that get their paths later, and resources',
    `
=== start/routes.ts
import router from '@adonisjs/core/services/router'
router.group(() => {
  router.get('/orders', [OrdersController, 'index'])
  router.group(() => {
    router.get('/me', 'UsersController.me')
  }).prefix('users')
  router.resource('shops', ShopsController).apiOnly()
  router.resource('tags', TagsController).only(['index', 'edit'])
  router.on('/about').render('about')
}).prefix('/api').middleware('auth')
`,
    [
      'DELETE /api/shops/:id',
      'GET /api/about',
      'GET /api/orders',
      'GET /api/shops',
      'GET /api/shops/:id',
      'GET /api/tags',
      'GET /api/tags/:id/edit',
      'GET /api/users/me',
      'PATCH /api/shops/:id',
      'POST /api/shops',
      'PUT /api/shops/:id',
    ],
  ],
  [
    'Koa, with named routes, prefixes of routers, and middleware for single routes',
    `
=== src/app.ts
import Router from 'koa-router'
import compose from 'koa-compose'
import route from 'koa-route'
import shops from './shops'
app.use(compose([route.get('/me', me), route.put('/me', edit)]))
route.get('/unused', me)
const api = new Router({ prefix: '/api' })
api.use('/shops', shops.routes(), shops.allowedMethods())
api.get('status', '/health', check)
api.register('/tags', ['get', 'post'], [isUser, tags])
api.register('*', ['get'], (ctx) => {
  ctx.throw(notFound())
})
app.use(api.routes())
=== src/shops.ts
import Router from 'koa-router'
const router = new Router()
router.del('/:id', remove)
export default router
`,
    ['DELETE /api/shops/:id', 'GET /api/health', 'GET /api/tags', 'GET /me', 'POST /api/tags', 'PUT /me'],
  ],
  [
    'Koa, with plugins that register their routers when they are loaded',
    `
=== server/app.ts
import Koa from 'koa'
import Router from 'koa-router'
import { Hook, Plugins } from './plugins'
const app = new Koa()
const api = new Router({ prefix: '/api' })
Plugins.hooks(Hook.API).forEach((hook) => api.use('/', hook.value.routes()))
void (async () => {
  for (const { value } of Plugins.hooks(Hook.Login)) {
    const router = await value.router
    if (router) api.use('/', isUser, router.routes())
  }
})()
app.use(api.routes())
=== server/plugins.ts
import path from 'node:path'
import { glob } from 'glob'
import { sortBy } from 'lodash'
export enum Hook {
  API = 'api',
  Login = 'login',
}
export class Plugins {
  private static plugins = new Map<Hook, Plugin[]>()
  private static loaded = false
  public static add(plugins: Plugin[]) {
    return plugins.forEach((plugin) => this.register(plugin))
  }
  private static register(plugin: Plugin) {
    if (!this.plugins.has(plugin.type)) {
      this.plugins.set(plugin.type, [])
    }
    this.plugins.get(plugin.type)!.push({ ...plugin, priority: plugin.priority ?? 1 })
  }
  public static hooks(type: Hook) {
    this.load()
    return sortBy(this.plugins.get(type) || [], 'priority') as Plugin[]
  }
  private static load() {
    if (this.loaded) return
    const root = env.NODE_ENV === 'test' ? '' : 'build'
    glob.sync(path.join(root, 'plugins/*/index.[jt]s')).forEach((file: string) => {
      try {
        require(path.join(process.cwd(), file))
      } catch (error) {
        log(error)
      }
    })
    this.loaded = true
  }
}
=== plugins/orders/index.ts
import { Hook, Plugins } from '../../server/plugins'
import router from './orders'
Plugins.add([{ type: Hook.API, value: router }])
=== plugins/orders/orders.ts
import Router from 'koa-router'
const router = new Router()
router.post('orders.list', list)
export default router
=== plugins/shops/index.ts
import { Hook, Plugins } from '../../server/plugins'
import router from './shops'
Plugins.add([{ type: Hook.Login, value: { router, id: 'shops' } }])
=== plugins/shops/shops.ts
import Router from 'koa-router'
const router = new Router()
router.get('shops.login', login)
export default router
`,
    ['GET /api/shops.login', 'POST /api/orders.list'],
  ],
  [
    'Elysia, with plugins, groups and options behind the handlers',
    `
=== src/app.ts
import { Elysia } from 'elysia'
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
import { Elysia } from 'elysia'
export const items = (app: Elysia) => app.get('/items', list)
=== src/orders.ts
import { Elysia } from 'elysia'
export const orders = new Elysia({ name: 'orders', prefix: '/orders' })
  .get('/:id', show, { params: t.Object({ id: t.String() }) })
=== src/shops.ts
import { Elysia } from 'elysia'
export default new Elysia({ prefix: '/shops' }).guard({ beforeHandle: isUser }, (app) => app.post('/', add))
`,
    ['GET /api/health', 'GET /api/orders/:id', 'GET /api/v1/items', 'GET /api/v1/users', 'POST /api/shops'],
  ],
  [
    'Express, with a loaded folder whose modules may have a default export, and a path in parentheses',
    `
=== src/server.ts
import express from 'express'
import { readdirSync } from 'fs'
import path from 'path'
const app = express()
readdirSync(path.join(__dirname, 'api')).forEach((file) => {
  const loaded = require(path.join(__dirname, 'api', file))
  const router = loaded.default || loaded
  app.use('/api', router)
})
=== src/api/orders.ts
import { Router } from 'express'
const router = Router()
router.get(('/orders/:id'), show)
export default router
`,
    ['GET /api/orders/:id'],
  ],
  [
    'Express, with all exports of a folder, and modules that may export their router in several ways',
    `
=== src/server.ts
import express from 'express'
import * as routes from './api'
import * as shops from './shops'
const app = express()
const tables = { ...routes }
for (const { path, router } of Object.values(tables)) app.use('/api' + path, router)
let shop: any = shops
if (shop.router) shop = shop.router
if (shop.default) shop = shop.default
app.use('/shops', shop)
=== src/api/index.ts
export * from './orders'
export { users } from './users'
=== src/api/orders.ts
import { Router } from 'express'
const router = Router()
router.get('/:id', show)
export const orders = { path: '/orders', router }
=== src/api/users.ts
import { Router } from 'express'
export const users = { path: '/users', router: Router().get('/', list) }
=== src/shops.ts
import { Router } from 'express'
export default Router().get(/^\\/open\\/?$/, list).get(/^\\/files\\/(.*)$/, show)
`,
    ['GET /api/orders/:id', 'GET /api/users', 'GET /shops/files/*', 'GET /shops/open'],
  ],
  [
    'Express, with tables whose keys have the method, some of which are only known at run time',
    `
=== src/app.js
const app = require('express')()
module.exports = (plugins) => {
  const all = { 'get /orders': { controller: (req, res) => res.send() } }
  for (const plugin of plugins.started()) Object.assign(all, plugin.routes)
  for (const key of Object.keys(all)) {
    const [method, path] = key.split(' ')
    app[method](path, all[key].controller)
  }
  const open = [{ action: 'get', path: '/status', handler: show }]
  for (const { action, path, handler } of open) app[action].apply(app, [path].concat(log, handler))
}
=== plugins/shops.js
module.exports = () => {
  function list(req, res) {}
  return { 'get /shops': { controller: list } }
}
=== client/demo.js
export const answers = { 'get /shops/7': { name: 'Corner shop' } }
`,
    ['GET /orders', 'GET /shops', 'GET /status'],
  ],
  [
    'Express, with a class from an index file, whose constructor creates the router',
    `
=== src/server.ts
import express from 'express'
import { OrderRoutes } from './orders'
class Server {
  private orders: OrderRoutes
  constructor() {
    this.orders = new OrderRoutes()
  }
  start(app: express.Express) {
    this.orders.setup()
    app.use('/orders', this.orders.router)
  }
}
=== src/orders/index.ts
export * from './service'
export * from './routes'
=== src/orders/service.ts
export class OrderService {}
=== src/orders/routes.ts
import { Routes } from '../base'
export class OrderRoutes extends Routes {
  setup() {
    this.router.get('/:id', show)
  }
}
=== src/base.ts
import { Router } from 'express'
export abstract class Routes {
  readonly router: Router
  constructor() {
    this.router = Router()
  }
}
`,
    ['GET /orders/:id'],
  ],
  [
    'Egg, with a namespace',
    `
=== app/router.js
module.exports = (app) => {
  const { controller, router } = app
  const api = router.namespace('/api/v1')
  router.get('/', controller.home.show)
  api.get('/orders/:id', controller.orders.show)
}
`,
    ['GET /', 'GET /api/v1/orders/:id'],
  ],
  [
    'specifications that name the functions of controllers',
    `
=== api/swagger/swagger.yaml
swagger: "2.0"
basePath: /v1
paths:
  /orders/{id}:
    x-swagger-router-controller: orders
    get:
      operationId: show
      responses:
        "200":
          description: OK
    delete:
      operationId: missing
=== api/models/orders.js
exports.show = () => {}
=== api/controllers/orders.js
module.exports = { show }
function show(req, res) {}
`,
    ['GET /v1/orders/:id'],
  ],
  [
    'paths with constants from other files',
    `
=== api/paths.ts
export const ADMIN = { orders: '/all-orders' }
export const paths = { orders: '/orders', order: \`/orders/:id\` } as const
=== api/app.ts
import express from 'express'
import { ADMIN, paths } from './paths'
import { config } from './config'
import plugin from './plugin.json'
const app = express()
app.get(plugin.path, plugins)
app.get(\`/\${config.api.version}/jobs\`, jobs)
app.get(paths.orders, list)
app.get(paths.order + '/items', items)
app.get(ADMIN.orders, all)
const base = options.base ?? ''
const own = \`\${base}/health\`
app.get(\`\${process.env.PREFIX}/health\`, check)
app.get(\`\${own}/database\`, check)
=== api/plugin.json
{ "path": "/plugins" }
=== api/config.ts
import { apiConfig } from './api-config'
export const config = { web: 1, api: apiConfig }
=== api/api-config.ts
export const apiConfig = { limit: 5, version: 'v1' }
`,
    [
      'GET /all-orders',
      'GET /health',
      'GET /health/database',
      'GET /orders',
      'GET /orders/:id/items',
      'GET /plugins',
      'GET /v1/jobs',
    ],
  ],
  [
    'middleware, requests of clients, and handlers that answer all requests',
    `
=== app.js
import axios from 'axios'
import express from 'express'
import request from 'supertest'
const app = express()
const only = (method, handler) => (req, res, next) => (req.method === method ? handler(req, res) : next())
app.all('/api/*', isUser)
app.put('/api/*', isAdmin)
app.get('/api/orders', list)
app.put('/api/orders', place)
app.all('/auth/*', login)
app.all('/carts', (req, res, next) => {
  log(req)
  next()
})
app.use('/health', (req, res) => res.end())
app.use('/', (req, res) => res.end())
app.use('/users', isUser, (req, res, next) => next())
app.use('/status', isUser, only('GET', (req, res) => res.end()))
app.use('/shops', (req, res, next) => shops(req, res, next))
app.route('/orders/:id').all(isUser).get(show).delete(remove)
app.route('/items').get(list).all((req, res) => res.sendStatus(405))
app.use('/old', (req, res) => {
  res.status(404).json({ error: 'Not found' })
})
if (app.get('env') === 'test') app.get(['/debug', /^\\/files\\/(.*)$/], show)
load().forEach((route) => app.get(route.path, show))
app.get('/later', async (req, res) => res.json(await axios.get('/elsewhere')))
axios.put('/sent', order, (req, res) => {})
request(app).get('/tested', check)
cache.get('/cached', (value) => {})
const shops = express.Router().get('/:id', show)
export async function load(server) {
  await server.post('/orders', { total })
  await server.post('/orders', order)
}
`,
    [
      'ALL /auth/*',
      'ALL /health',
      'DELETE /orders/:id',
      'GET /api/orders',
      'GET /debug',
      'GET /files/*',
      'GET /items',
      'GET /later',
      'GET /orders/:id',
      'GET /shops/:id',
      'GET /status',
      'PUT /api/orders',
    ],
  ],
  [
    'tables of routes, and own functions that add them',
    `
=== app.js
const fastify = require('fastify')
const { routes } = require('./routes')
const app = fastify()
for (const { method, path, handler } of routes) app[method.toLowerCase()](path, handler)
const POST = 'post'
function add(method, path, handler) {
  app[method](path, isUser, handler)
}
const addAll = (path, ...handlers) => add('all', path, ...handlers)
function start() {
  add(POST, '/orders', orders.add)
  addAll('/carts', carts)
}
app.route({ method: ['POST', 'PUT'], url: \`/shops/\${kind}\`, handler: list })
app.register(require('./hooks'), { prefix: '/hooks' })
=== routes.js
const version = '/v1'
exports.routes = [{ method: 'GET', path: version + '/users', handler: (request) => list(request) }]
=== hooks.js
const plugin = require('fastify-plugin')
module.exports = plugin(async (instance) => {
  instance.get('/:id', async () => 'up')
})
=== bun.ts
Bun.serve({
  routes: {
    '/status': new Response('OK'),
    '/items/:id': { GET: show, async POST(request) {} },
  },
})
`,
    [
      'ALL /carts',
      'ALL /status',
      'GET /hooks/:id',
      'GET /items/:id',
      'GET /v1/users',
      'POST /items/:id',
      'POST /orders',
      'POST /shops/:kind',
      'PUT /shops/:kind',
    ],
  ],
  [
    'modules that import each other, settings that decide, and functions as classes',
    `
=== api.ts
import express = require('express')
import { orders } from './orders'
import env from './env'
export const prefix = '/api'
const app = express()
app.use(prefix, orders)
if (env.isTest) app.get('/test', show)
new Items(app).add()
function Items(app) {
  this.app = app
}
Items.prototype.add = function () {
  this.app.get('/items', list)
}
=== orders.ts
import { Router } from 'express'
import { prefix } from './api'
export const orders = Router()
orders.get('/orders', (req, res) => res.redirect(prefix))
=== env.ts
class Env {
  mode = process.env.MODE ?? 'production'
  get isTest() {
    return this.mode === 'test'
  }
}
export default new Env()
`,
    ['GET /api/orders', 'GET /items', 'GET /test'],
  ],
  [
    'unusual syntax around the routes',
    `
=== a.ts
import express, { type Request } from 'express'
import type { Order } from './order'
const app = express()
type Handler<T extends object = { id: string }> = (value: T) => Promise<void>
type Name = Order extends { name: infer N } ? N : never
app.get('/types', list)
const ratio = total / count / 2, name = text.replace(/['"\`{(/]/g, '')
app.get('/patterns', list)
const first = items.find((item): item is Order => item.total < limit && item.total > 0)
app.get('/comparisons', list)
const find = async <T,>(id: number, { deep = true }: { deep?: boolean } = {}): Promise<T | undefined> => {
  return undefined
}
app.get<Request<{ id: string }, unknown, { limit: number; }>>('/arguments/:id', list)
const kind = isOpen ? (order) : isPaid ? (pay)(order) : null
app.get('/conditions', list)
const text = \`\${orders.map((order) => \`<li>\${order.name}</li>\`).join('')}}\`
app.get('/templates', list)
function show(id: number): void
function show(id: string | number): void {}
abstract class Orders<T> extends Base<T> implements Loads<T>, Saves {
  static #all?: Map<string, () => void>
  declare private readonly name: string
  limit = 3
  ;['computed'] = 4
  get [Symbol.iterator]() { return this }
  @cached() async *items<U>(this: Orders<U>, ...ids: U[]): AsyncGenerator<U> {}
  abstract load(): Promise<T>
  constructor(private readonly app: express.Application) {
    super()
    this.app.get('/classes', this.items)
  }
}
new Orders(app)
const old = <Order>value, other = value as unknown as Order satisfies Order
label: for (const [key, value] of Object.entries(all)) if (value) continue label; else break
let count = 0
count++
app.get('/statements', list)
switch (kind) { case (order): case 'a': { break } default: app.get('/cases', list) }
declare module 'express' { interface Request { user?: string } }
enum Kind { Open = 'open', Paid }
export const isOpen = (kind: Kind) => kind === Kind.Open
export default app.get('/exports', list)
=== a.jsx
import { Hono } from 'hono'
const app = new Hono()
const Page = ({ orders }) => (
  <Layout title="Orders {" onClick={() => a < b}>
    Don't use {/* ' */} <b>{orders.length}</b> <br/> or <>it's</>
  </Layout>
)
const isSmall = (order) => order.total < 3 && order.total > 1
app.get('/orders', (c) => c.html(<Page orders={[]} />))
export const Other = () => <p>Don't (</p>
app.get('/other', (c) => c.text('it'))
`,
    [
      'GET /arguments/:id',
      'GET /cases',
      'GET /classes',
      'GET /comparisons',
      'GET /conditions',
      'GET /exports',
      'GET /orders',
      'GET /other',
      'GET /patterns',
      'GET /statements',
      'GET /templates',
      'GET /types',
    ],
  ],
  [
    'routes around code that is still being written',
    `
=== app.js
const app = require('express')()
const orders = require('./orders')
app.get('/before', list)
app.get('/open', async (request, response) => {
  const order = await find({

app.use('/orders', orders)
=== orders.js
const { Router } = require('express')
const router = Router()
router.get('/', list)
router.
router.
  get('/:id', show)
for
function unfinished() {
  if (ready) {
}
router.post('/', add(
module.exports = router
`,
    ['GET /before', 'GET /open', 'GET /orders', 'GET /orders/:id', 'POST /orders'],
  ],
  [
    'Express, with default settings in files, and paths that are patterns',
    `
=== shop/src/app.js
const config = require('config')
const express = require('express')
const orders = require('./orders')
const app = express()
app.use(config.get('server.base') + '/v1', orders)
app.use(/(\\/api)?/, orders)
=== shop/config/default.yaml
# Settings
server:
  port: 80 # of the load balancer
  base: "/shop"
=== shop/src/orders.js
module.exports = require('express').Router().get(/^\\/(?<id>\\d+)\\/items$/, list)
=== stock/app.js
const config = require('config')
require('express')().use(config.get('base'), require('express').Router().get('/stock', list))
=== stock/config/default.json5
{ base: '/v2', /* Seconds */ timeout: 5 }
`,
    ['GET /api/:id/items', 'GET /shop/v1/:id/items', 'GET /v2/stock'],
  ],
  [
    'NestJS, with versions, paths for modules, and a prefix that the settings of a module contain',
    `
=== api/package.json
{}
=== api/src/main.ts
import { NestFactory } from '@nestjs/core'
import { VersioningType, VERSION_NEUTRAL } from '@nestjs/common'
import { AppModule } from './app.module'
import { configure } from './configure'
async function start() {
  const app = await NestFactory.create(AppModule)
  configure(app)
  app.enableVersioning({ type: VersioningType.URI, defaultVersion: ['1', VERSION_NEUTRAL] })
}
start()
=== api/src/configure.ts
import { RequestMethod } from '@nestjs/common'
import { ConfigService } from '@nestjs/config'
export function configure(app) {
  const config = app.get(ConfigService)
  const exclude = ['health', { path: 'shop/files/*path', method: RequestMethod.GET }]
  app.setGlobalPrefix(config.get<string>('http.prefix'), { exclude })
}
=== api/src/import-orders.ts
import { NestFactory } from '@nestjs/core'
import { AppModule } from './app.module'
NestFactory.create(AppModule).then((app) => app.get(Orders).import())
=== api/src/settings.ts
export default () => ({ http: { prefix: process.env.PREFIX || 'api' } })
=== api/src/app.module.ts
import { Module } from '@nestjs/common'
import { ConfigModule } from '@nestjs/config'
import { RouterModule } from '@nestjs/core'
import { Health } from './controllers'
import settings from './settings'
import { ShopModule } from './shop.module'
const routes = [{ path: 'shop', module: ShopModule }]
@Module({
  imports: [ConfigModule.forRoot({ load: [settings] }), RouterModule.register(routes), ShopModule.forRoot()],
  controllers: [Health],
})
export class AppModule {}
=== api/src/shop.module.ts
import { Module } from '@nestjs/common'
import { Files, Orders } from './controllers'
@Module({ controllers: [Files] })
export class ShopModule {
  static forRoot() {
    return { module: ShopModule, controllers: [Orders] }
  }
}
=== api/src/controllers.ts
import { applyDecorators, Controller, Get, Post, UseGuards, Version, VERSION_NEUTRAL } from '@nestjs/common'
const Admin = (path: string) => applyDecorators(UseGuards(IsAdmin), Post(path))
abstract class Table {
  @Get(':id')
  @Version('3')
  show() {}
  @Get('all')
  all() {}
}
@Controller({ path: 'orders', version: '2' })
export class Orders extends Table {
  @Get(['', 'open'])
  list() {}
  @Admin('import')
  import() {}
  all() {}
}
@Controller({ path: 'files', version: VERSION_NEUTRAL })
export class Files {
  @Get('/*path')
  show() {}
}
@Controller()
export class Health {
  @Get('health')
  check() {}
}
=== web/package.json
{}
=== web/main.ts
import { NestFactory } from '@nestjs/core'
import { VersioningType } from '@nestjs/common'
const app = await NestFactory.create(Web)
app.enableVersioning({ type: VersioningType.HEADER, header: 'Version' })
=== web/stub.controller.ts
import { Controller, Get } from '@nestjs/common'
@Controller({ path: 'stub', version: '1' })
export class Stub {
  @Get()
  show() {}
}
`,
    [
      'GET /api/v2/shop/orders',
      'GET /api/v2/shop/orders/open',
      'GET /api/v3/shop/orders/:id',
      'GET /health',
      'GET /shop/files/*',
      'GET /stub',
      'GET /v1/health',
      'POST /api/v2/shop/orders/import',
    ],
  ],
  [
    'other libraries with decorated controllers, and their prefixes',
    `
=== shop/package.json
{}
=== shop/src/server.ts
import { Configuration } from '@tsed/di'
import * as rest from './rest'
import { Pages } from './pages'
@Configuration({ mount: { '/rest': [...Object.values(rest)], '/': [Pages] } })
export class Server {}
=== shop/src/rest.ts
import { Controller, Get } from '@tsed/common'
@Controller('/lines')
class Lines {
  @Get('/')
  list() {}
}
@Controller({ path: '/orders/:order', children: [Lines] })
export class Orders {
  @Get('/')
  show() {}
}
=== shop/src/pages.ts
import { Controller, Get } from '@tsed/common'
@Controller('/')
export class Pages {
  @Get('/about')
  about() {}
}
=== users/package.json
{}
=== users/src/config/config.default.ts
export default (app) => ({ koa: { port: 7001, globalPrefix: '/v1' } })
=== users/src/controller.ts
import { Controller, Del } from '@midwayjs/core'
@Controller('/users')
export class Users {
  @Del('/:id')
  remove() {}
}
=== stock/package.json
{}
=== stock/app.ts
import { createExpressServer } from 'routing-controllers'
createExpressServer({ routePrefix: '/stock', controllers: [__dirname + '/controllers/*.ts'] }).listen(80)
=== stock/controllers/items.ts
import { Get, JsonController } from 'routing-controllers'
@JsonController('/items')
export default class {
  @Get('/:id')
  show() {}
}
=== files/tsoa.json
{ "spec": { "basePath": "/files" } }
=== files/controller.ts
import { Get, Route, Tags } from 'tsoa'
@Tags('files')
@Route('{folder}')
export class Files {
  @Get('{name}')
  show() {}
}
=== mail/package.json
{}
=== mail/app.ts
import fastify from 'fastify'
import { bootstrap } from 'fastify-decorators'
fastify().register(bootstrap, { directory: __dirname, prefix: '/mail' })
=== mail/inbox.ts
import { Controller, GET } from 'fastify-decorators'
@Controller('/inbox')
export default class Inbox {
  @GET({ url: '/:id' })
  show() {}
}
=== todos/package.json
{}
=== todos/app.js
import { loadControllers } from 'awilix-express'
import express from 'express'
express().use('/api', loadControllers('routes/*.js', { cwd: __dirname }))
=== todos/routes/todos.js
import { GET, route } from 'awilix-express'
@route('/todos')
export default class Todos {
  @route('/:id')
  @GET()
  show() {}
}
=== carts/package.json
{}
=== carts/controllers.ts
const CARTS = 'carts'
@controller(CARTS)
@ApiExcludeController()
class Carts {
  @httpGet('/:id', isUser)
  show() {}
}
@HTTPController({ path: '/lines' })
class Lines {
  @HTTPMethod({ method: HTTPMethodEnum.GET, path: '/:id' })
  show() {}
}
class PayController {
  @post('/pay/{id}')
  pay() {}
}
=== carts/modules/base/controller/admin/sys/log.ts
import { CoolController } from '@cool-midway/core'
@CoolController({ api: ['page'] })
export class Logs {}
`,
    [
      'DELETE /v1/users/:id',
      'GET /about',
      'GET /api/todos/:id',
      'GET /carts/:id',
      'GET /files/:folder/:name',
      'GET /lines/:id',
      'GET /mail/inbox/:id',
      'GET /rest/orders/:order',
      'GET /rest/orders/:order/lines',
      'GET /stock/items/:id',
      'POST /admin/base/sys/log/page',
      'POST /pay/:id',
    ],
  ],
  [
    'functions in the configuration of a cloud',
    `
=== orders/serverless.yml
functions:
  list:
    handler: src/orders.list
    events:
      - http: GET orders
      - schedule: rate(1 hour)
  show:
    handler: dist/orders.show
    events:
      - httpApi: { path: '/orders/{id}', method: get }
  files:
    handler: src/orders.show
    events:
      - http:
          path: files/{path+}
          method: any
=== orders/src/orders.ts
export const list = withUser(async () => {})
export async function show() {}
=== users/serverless.ts
import add from './src/add'
export default { service: 'users', functions: { add } }
=== users/src/add/index.ts
export default {
  handler: \`\${__dirname.split(process.cwd())[1].substring(1)}/handler.main\`,
  events: [{ http: { method: 'post', path: 'users' } }],
}
=== users/src/add/handler.ts
export const main = () => {}
=== stock/template.yaml
Globals:
  Function:
    Handler: app.handler
Resources:
  Items:
    Type: AWS::Serverless::Function
    Properties:
      CodeUri: items/
      Events:
        List:
          Type: Api
          Properties:
            Path: /items
            Method: get
=== stock/items/app.js
exports.handler = async () => {}
`,
    ['ALL /files/*', 'GET /items', 'GET /orders', 'GET /orders/:id', 'POST /users'],
  ],
  [
    'Strapi, and React Router with a list of its pages',
    `
=== api/src/api/order/routes/order.js
const { createCoreRouter } = require('@strapi/strapi').factories
module.exports = createCoreRouter('api::order.order', { except: ['delete', 'update'] })
=== api/src/api/order/content-types/order/schema.json
{ "kind": "collectionType", "info": { "singularName": "order", "pluralName": "orders" } }
=== api/src/api/order/routes/pay.ts
export default { routes: [{ method: 'POST', path: '/orders/:id/pay', handler: 'order.pay' }] }
=== web/app/routes.ts
import { index, layout, prefix, route, type RouteConfig } from '@react-router/dev/routes'
export default [
  index('./home.tsx'),
  layout('./frame.tsx', [
    ...prefix('shop', [route('orders', './orders/list.tsx', [route(':id', './orders/show.tsx')])]),
  ]),
] satisfies RouteConfig
=== web/app/home.tsx
export default () => <p>Home</p>
=== web/app/frame.tsx
export const loader = () => user()
=== web/app/orders/list.tsx
export const loader = withUser(() => list())
=== web/app/orders/show.tsx
export async function loader() {}
export async function action() {}
`,
    [
      'GET /api/orders',
      'GET /api/orders/:id',
      'GET /shop/orders',
      'GET /shop/orders/:id',
      'POST /api/orders',
      'POST /api/orders/:id/pay',
      'POST /shop/orders/:id',
    ],
  ],
  [
    'Moleculer, with aliases, and actions that name their routes',
    `
=== api.service.js
const ApiGateway = require('moleculer-web')
module.exports = {
  name: 'api',
  mixins: [ApiGateway],
  settings: {
    path: '/api',
    routes: [
      { path: '/', whitelist: ['v1.orders.*'], autoAliases: true, aliases: { 'GET health': 'node.health' } },
      { path: '/admin', aliases: { 'REST users': 'users' } },
    ],
  },
}
=== orders.service.js
const DbService = require('moleculer-db')
module.exports = {
  name: 'orders',
  version: 1,
  mixins: [DbService],
  actions: {
    pay: { rest: 'POST /:id/pay', handler() {} },
    items: { rest: { method: 'GET', path: '/:id/items' }, handler() {} },
    get: { cache: false },
    create: { visibility: 'protected' },
    remove: { visibility: 'private' },
    find() {},
  },
}
=== users.service.js
module.exports = { name: 'users', actions: { list: { rest: 'GET /' } } }
=== shops/api.service.ts
import moleculer from 'moleculer'
import { Service } from 'moleculer-decorators'
import ApiGateway from 'moleculer-web'
@Service({ name: 'api', mixins: [ApiGateway], settings: { routes: [{ path: '/shops', autoAliases: true }] } })
export default class Api extends moleculer.Service {}
=== shops/stock.service.ts
import moleculer from 'moleculer'
import { Action, Service } from 'moleculer-decorators'
import { Service as DbService } from '@moleculer/database'
import { defaultsDeep } from 'lodash'
const stored = (options) => ({
  mixins: [DbService(defaultsDeep(options, { rest: true, cache: {} }))],
  actions: { count: { rest: 'GET /count' }, audit: { rest: 'GET /audit' } },
})
@Service({ name: 'shops.stock', mixins: [stored({ rest: false })] })
export default class Stock extends moleculer.Service {
  @Action({ rest: 'GET /:id/history' })
  history() {}
  @Action({ rest: null })
  audit() {}
}
`,
    [
      'DELETE /api/admin/users/:id',
      'GET /api/admin/users',
      'GET /api/admin/users/:id',
      'GET /api/health',
      'GET /api/v1/orders',
      'GET /api/v1/orders/:id',
      'GET /api/v1/orders/:id/items',
      'PATCH /api/admin/users/:id',
      'POST /api/admin/users',
      'POST /api/v1/orders/:id/pay',
      'PUT /api/admin/users/:id',
      'PUT /api/v1/orders/:id',
      'GET /shops/shops/stock/:id/history',
      'GET /shops/shops/stock/count',
    ].sort(),
  ],
  [
    'Express, with handlers that pass requests to a router, which may only be loaded then',
    `
=== app.ts
import express, { Router } from 'express'
import { users } from './users'
const app = express()
async function load() {
  const { list } = await import('./list')
  const router = Router()
  router.get('/', list)
  return router
}
let loaded = null
app.use('/orders', async (req, res, next) => {
  try {
    loaded ??= load()
    const orders = await loaded
    orders(req, res, next)
  } catch (error) {
    next(error)
  }
})
app.use('/users', (req, res, next) => (req.user ? users(req, res, next) : next()))
=== list.ts
export const list = (req, res) => res.json([])
=== users.ts
import { Router } from 'express'
export const users = Router().get('/:id', show)
`,
    ['GET /orders', 'GET /users/:id'],
  ],
  [
    'express-openapi, with a file for each path',
    `
=== src/app.ts
import express from 'express'
import { initialize } from 'express-openapi'
import path from 'path'
const apiDoc = { openapi: '3.0.0', servers: [{ url: 'http://localhost:80/api' }] }
initialize({ apiDoc: { ...apiDoc }, app: express(), paths: path.resolve(__dirname, 'paths') })
=== src/paths/orders/index.ts
export const GET: Operation = [isUser(), list()]
GET.apiDoc = { responses: {} }
function list() {
  return async (req, res) => res.json([])
}
=== src/paths/orders/{id}/pay.ts
export const POST = (req, res) => res.end()
`,
    ['GET /api/orders', 'POST /api/orders/:id/pay'],
  ],
  [
    'Express, with an own router that gets the method first, and only collects routes',
    `
=== app.js
const { Orders } = require('./orders')
new Orders().mountOnto(require('express')())
=== orders.js
const { Router } = require('./router')
class Orders extends Router {
  mountRoutes() {
    this.route('GET', '/orders/:id', (request) => show(request))
  }
}
module.exports = { Orders }
=== router.js
class Router {
  constructor() {
    this.routes = []
    this.mountRoutes()
  }
  route(method, path, handler) {
    this.routes.push({ method, path, handler })
  }
  mountOnto(app) {
    for (const { method, path, handler } of this.routes) app[method.toLowerCase()].call(app, path, handler)
  }
}
module.exports = { Router }
`,
    ['GET /orders/:id'],
  ],
  [
    'Express, with a table that a function in another file fills, and Meteor',
    `
=== routes.ts
import { addRouteTo } from './table'
export const routes = {}
const addRoute = addRouteTo(routes)
addRoute('orders', { get: only(list), post: place })
=== table.ts
export const addRouteTo = (routes) => (path, handlers) => {
  routes[path] = handlers
}
=== server.ts
import express from 'express'
import { routes } from './routes'
const app = express()
for (const path in routes) for (const method in routes[path]) app[method](\`/api/\${path}\`, routes[path][method])
=== meteor.js
import { WebApp } from 'meteor/webapp'
WebApp.handlers.get('/shops', list)
`,
    ['GET /api/orders', 'GET /shops', 'POST /api/orders'],
  ],
  [
    'Express, with paths in JSON files',
    `
=== app.js
const fs = require('fs')
const app = require('express')()
const { prefix } = JSON.parse(fs.readFileSync('./config.json', 'utf8'))
fs.readdirSync(__dirname + '/api').forEach((name) => {
  const route = JSON.parse(fs.readFileSync(__dirname + '/api/' + name + '/route.json'))
  for (const method of route.methods) app[method.toLowerCase()](route.path, load(name))
})
app.get(prefix + '/status', check)
=== config.json
{ "prefix": "/v1" }
=== api/orders/route.json
{ "methods": ["GET", "POST"], "path": "/orders" }
`,
    ['GET /orders', 'GET /v1/status', 'POST /orders'],
  ],
  [
    'NestJS, within another server',
    `
=== src/main.ts
import express from 'express'
import { NestFactory } from '@nestjs/core'
import { ExpressAdapter } from '@nestjs/platform-express'
import { AppModule } from './app.module'
async function start() {
  const inner = express()
  const app = await NestFactory.create(AppModule, new ExpressAdapter(inner))
  await app.init()
  express().use('/api/v3', inner)
}
=== src/admin.ts
import { NestFactory } from '@nestjs/core'
import { AppModule } from './app.module'
async function start() {
  const app = await NestFactory.create(AppModule)
  app.setGlobalPrefix('/admin')
}
=== src/app.module.ts
import { Module } from '@nestjs/common'
import { Orders } from './orders'
@Module({ controllers: [Orders] })
export class AppModule {}
=== src/orders.ts
@Controller('orders')
export class Orders {
  @Get(':id')
  show() {}
}
`,
    ['GET /admin/orders/:id', 'GET /api/v3/orders/:id'],
  ],
  [
    'Express, with nested folders, and methods that only run once',
    `
=== app.ts
import { Server } from './server'
const server = new Server()
server.addStatus()
server.addOrders()
=== server.ts
import express from 'express'
import { addAll, filesIn } from './files'
export class Server {
  app = express()
  added = new Set<string>()
  addStatus() {
    if (this.wasAdded('status')) return
    this.app.get('/status', (req, res) => res.end())
  }
  addOrders() {
    if (this.wasAdded('orders')) return
    this.app.use(express.json())
    addAll(this, filesIn(__dirname + '/routes'))
  }
  addRoutes(file: string) {
    this.app.use(file.split('routes')[1].replace('.ts', ''), require(file))
  }
  wasAdded(part: string) {
    if (this.added.has(part)) return true
    this.added.add(part)
    return false
  }
}
=== files.ts
import fs from 'fs'
import type { Server } from './server'
export const addAll = (server: Server, files: string[]) => files.forEach((file) => server.addRoutes(file))
export const filesIn = (folder: string): string[] =>
  fs.readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    const path = folder + '/' + entry.name
    return entry.isDirectory() ? filesIn(path) : path
  })
=== routes/shops/orders/items/prices.ts
const router = require('express').Router()
module.exports = router.get('/:id', show)
`,
    ['GET /shops/orders/items/prices/:id', 'GET /status'],
  ],
])('%s', (_, files, routes) => expect(routesOf(files)).toEqual(routes))

// Checks the file that is reported for a route, which the cases above drop. What counts is where
// the path is written. A path that stands in the call belongs to the file with the call, even if
// the handler is imported, and a path that comes from a table belongs to the file with the table,
// even though the call that adds the route is in another file. Someone who follows a reported
// route should land at the text that they would have to change.
test('places a route where the code writes its path', () => {
  // Has three ways to add a route: a direct call, a call on the result of route(), and a loop over
  // an imported table. The first two take their handlers from handlers.js, so that a mix-up
  // between the file of the handler and the file of the path would be seen. The handlers are
  // results of wrap, which none of these files declares, so the paths have to come out although
  // the functions behind them stay unknown. In the loop, app.js has only the variable named path,
  // and the text "/users" stands in table.js alone.
  const program = `
=== app.js
const app = require('express')()
const handlers = require('./handlers')
const table = require('./table')
app.get('/orders', handlers.list)
app.route('/shops').get(handlers.shops)
for (const { path, handler } of table) app.get(path, handler)
=== handlers.js
module.exports = { list: wrap(list), shops: wrap(shops) }
=== table.js
module.exports = [{ path: '/users', handler: list }]
`
  // Uses routesIn directly, because routesOf keeps neither the file nor the order. Nothing is
  // sorted or made unique here, so the comparison also fixes the order in which routes are
  // reported, which is that of the calls in app.js, and a route that is found twice would fail the
  // test. The method is left out of the strings, so a wrong one would not be noticed at this
  // place. The path "/users" has to come with table.js, although app.get is called in app.js.
  expect(routesIn(program).map(({ field, file }) => `${field} ${file}`)).toEqual([
    '/orders app.js',
    '/shops app.js',
    '/users table.js',
  ])
})

// Checks that a loop over a folder is followed for each of its files, not just for the first few,
// and that each module gets the path of its own round. The loop stands in a function that nothing
// in the program calls, so the routes must also be found without a call of start. A limit on steps
// or rounds that is set too low for 500 modules would show up here as a smaller number of routes,
// and the small folders in the table of cases would not reveal it.
test('adds the routes of a large folder', () => {
  // Makes the files api/0.js to api/499.js, which all have the same text and the same path "/:id".
  // They differ only in their names, so the path at which each is mounted is all that can tell
  // their routes apart. What each module exports is the result of router.get, which in Express is
  // the router itself, so it can be mounted. Each text ends with a line break. This is needed
  // because the texts are joined without a separator, and the next marker must be at the start of
  // a line to begin a new file.
  const modules = Array.from(
    { length: 500 },
    (_, index) => `=== api/${index}.js
const router = require('express').Router()
module.exports = router.get('/:id', show)
`,
  )
  // The path is built letter by letter to give the reader real work in each round. For "12.js",
  // the letters are 1, 2, a dot, j and s. The dot becomes a hyphen, and with the slash in front
  // the path is "/12-js", so the route is "GET /12-js/:id". The names have four to six characters,
  // which makes 40 + 450 + 2400 = 2890 calls of the inner function for the whole folder. The
  // require call takes the unchanged name, since the changed one wouldn't match a file. The
  // modules follow on a line of their own, so that their first marker is recognized.
  const program = `
=== app.js
const app = require('express')()
function start() {
  for (const file of require('fs').readdirSync(__dirname + '/api')) {
    const path = '/' + file.split('').map((letter) => letter.replace('.', '-').trim()).join('')
    app.use(path, require('./api/' + file))
  }
}
${modules.join('')}`
  // routesOf removes duplicates, so a length of 500 means 500 different routes, one for each
  // module. If the mounted path were lost or replaced by one placeholder for all rounds, the
  // routes would collapse into a single string such as "GET /:id", and the length would be 1. Only
  // the number is checked here. The exact texts, such as "GET /12-js/:id", are not compared.
  expect(routesOf(program)).toHaveLength(500)
})

// Puts five files into one program, each with a form whose cost explodes if it is followed
// naively: texts that contain each other, very deep nesting, a very long sum, functions that call
// each other in circles, and a method that replaces the function it has just read. Time isn't
// measured in the test itself. But a reader that followed each branch to its end would not return
// in any practical time, and one that recursed without a limit could run out of stack, so getting
// to the expectation at all is a large part of the check.
test('quickly reads hostile code', () => {
  // Opens 3000 calls inside each other and closes none of them, as each call begins where the
  // handler of the one before should be. This makes about 57,000 characters on a single line. A
  // parser that descends into each argument goes 3000 levels deep, with several function calls for
  // each level, and then finds the end of the file where it expects closing parentheses. It thus
  // has to cope with depth and with unfinished code at once, and must not fail for the other files
  // because of it.
  const calls = "app.get('/orders', ".repeat(3000)
  // Makes f0 to f19, where each calls two others, one and seven places further on. The remainder
  // keeps the numbers below 20, so each called function exists: f0 calls f1 and f7, and f19 calls
  // f0 and f6. Because the calls lead back to where they began, following them never ends. Even
  // with a limit on depth, the number of ways doubles with each level and passes a million after
  // 20 levels, so a limit on depth alone is not enough. None of the functions adds a route.
  const functions = Array.from(
    { length: 20 },
    (_, index) => `function f${index}(app) { f${(index + 1) % 20}(app); f${(index + 7) % 20}(app) }`,
  )
  // Returns the source of a template string that contains the given name 3000 times. The escaped
  // backticks and the escaped "${" end up in the program as plain characters, while the inner
  // ${name} is filled in here, so many('part') begins with a backtick and "${part}${part}". Below,
  // the constant named all consists of part, and part consists of all. Replacing the names just
  // twice gives 3000 times 3000, or 9 million pieces, and a third round gives 27 billion. So a
  // reader must notice the circle or limit the length of a text.
  const many = (name: string) => `\`${`\${${name}}`.repeat(3000)}\``
  // In sum.js, the path is a sum of 20,001 texts. Since + groups from the left, its syntax tree is
  // about 20,000 levels deep, and a function that calls itself for the left side could overflow
  // the stack. In lazy.js, value calls thing.read through run and then replaces thing.read with a
  // function that returns that same result. A reader that keeps values open until they are needed
  // gets one that refers to itself. In calls.js, a plain route stands before the call of f0, so
  // whatever happens to the circle of calls must not take away what was found before it.
  const program = `
=== paths.js
const app = require('express')()
const all = ${many('part')}
const part = ${many('all')}
app.get(all, list)
=== nested.js
const app = require('express')()
${calls}
=== sum.js
const app = require('express')()
app.get(${"'/a' + ".repeat(20_000)}'/b', list)
=== calls.js
const app = require('express')()
app.get('/orders', list)
${functions.join('\n')}
f0(app)
=== lazy.js
const app = require('express')()
class Lazy {
  value(thing) {
    const value = this.run(() => thing.read())
    thing.read = () => value
    return value
  }
  run(read) { return read() }
}
app.get(new Lazy().value(settings), list)
`
  // Uses toContain instead of toEqual, because what matters is that a plain route survives beside
  // the costly code. Which routes the endless or very long paths give, if they give one at all, is
  // left open, so limits on length or depth can be changed without touching this test. The path
  // "/orders" is written in calls.js and in nested.js, and a route from either of them gives this
  // string. An exception while one of the files is read would fail the test, unless the route
  // finder handles it itself.
  expect(routesOf(program)).toContain('GET /orders')
})

// Checks that looking for an exported name ends when the search comes back to a module it has
// already been through. In each pair of modules, one sends the reader to the other for the name,
// and no declaration ever turns up. Without a record of the visited modules, the search would go
// on until the stack is full. The name then has to count as unknown, and the routes in the modules
// around it must still be found.
test('reads modules that export a name of each other, which none of them declares', () => {
  // There are three circles. orders.ts and index.ts pass on orders to each other and have no
  // routes. carts.ts and cart.ts do the same with carts, but each also adds a route to an
  // application of its own, so a module in a circle still has to be read in full. items.js and
  // item.js mix both kinds of modules: one sets module.exports to the other, which answers with
  // "export *", so there the name has to be looked for among all exports. Their handler is the
  // missing name itself, and a handler that can't be found must not cost the route.
  const program = `
=== app.ts
import express from 'express'
import { orders } from './orders'
import { carts } from './carts'
const app = express()
app.get('/shops', list)
app.use('/orders', orders)
app.use('/carts', carts)
=== orders.ts
export { orders } from './index'
=== index.ts
export { orders } from './orders'
=== carts.ts
import express from 'express'
export { carts } from './cart'
express().get('/carts', list)
=== cart.ts
import express from 'express'
export { carts } from './carts'
express().get('/cart', list)
=== items.js
import { missing } from './item'
module.exports = require('./item')
require('express')().get('/items', missing)
=== item.js
import { missing } from './items'
export * from './items'
require('express')().get('/item', missing)
`
  // The two app.use calls get values that can't be found, so they add nothing: there is no
  // "/orders" in the list, and no route whose method is ALL. "GET /carts" comes from the
  // application in carts.ts, not from the mount at the same path, and otherwise "/cart" and
  // "/carts" would carry a prefix, as in "/carts/cart". "GET /shops" shows that app.ts is still
  // read although two of its imports lead nowhere. The shorter path of each pair comes first,
  // because a text sorts before a longer one that begins with it.
  expect(routesOf(program)).toEqual(['GET /cart', 'GET /carts', 'GET /item', 'GET /items', 'GET /shops'])
})
