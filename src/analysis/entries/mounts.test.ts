import { expect, test } from 'vitest'
import { routesOf } from '../../../test/support/routes.ts'
import { scratchHome } from '../../../test/support/scratch.ts'

scratchHome()

test.each([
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
    'React Router, with pages that a list or their files determine',
    `
=== web/app/routes.ts
import { index, type RouteConfig } from '@react-router/dev/routes'
export default [index('routes/home.tsx')] satisfies RouteConfig
=== web/app/routes/home.tsx
export const loader = () => ({})
=== admin/app/routes.ts
import { flatRoutes } from '@react-router/fs-routes'
export default flatRoutes()
=== admin/app/routes/orders.tsx
export const loader = () => ({})
`,
    ['GET /', 'GET /orders'],
  ],
  [
    'Next.js, with a base path',
    `
=== web/next.config.js
const nextConfig = { basePath: '/shop' }
module.exports = nextConfig
=== web/pages/orders.jsx
export default Orders
export const getServerSideProps = load
=== docs/pages/index.jsx
export default Orders
export const getServerSideProps = load
`,
    ['GET /', 'GET /shop/orders'],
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
    'tRPC, with REST routes in an Express application',
    `
=== server.ts
import express from 'express'
import { openApiMiddleware } from './rest'
const app = express()
app.use(
  '/api',
  // @ts-ignore
  openApiMiddleware,
)
=== rest.ts
export const openApiMiddleware = createOpenApiExpressMiddleware({ router: appRouter })
=== orders.ts
export const list = publicProcedure.meta({ openapi: { method: 'GET', path: '/orders' } }).query(() => all())
`,
    ['GET /api/orders', 'Query list'],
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
  [
    'prefixes that only some installations set',
    `
=== api/paths.ts
const { env } = process
export function basePath() {
  let base = env.SHARED_PATH ? \`\${env.SHARED_PATH}/\` : ''
  if (env.API_PATH) base += \`\${env.API_PATH}/\`
  return base
}
=== api/app.ts
import { basePath } from './paths'
const app = express()
app.get(\`/\${basePath()}v1/orders\`, list)
=== shop/config.py
SETTINGS = {
    'HTTP_PORT': (int, 'General', 8080),
    'HTTP_ROOT': (str, 'General', ''),
}
=== shop/start.py
import cherrypy
import shop
from shop.pages import Pages

def start(options):
    root = shop.CONFIG.HTTP_ROOT
    cherrypy.tree.mount(Pages(), root)
=== shop/pages.py
import cherrypy

class Pages:
    @cherrypy.expose
    def stock(self):
        return ''
`,
    ['ALL /stock', 'GET /v1/orders'],
  ],
])('%s', (_, files, routes) => expect(routesOf(files)).toEqual(routes))

test('quickly reads paths that consist of each other', () => {
  const many = (name: string) => `\`${`\${${name}}`.repeat(3000)}\``
  const routes = "import { ALL } from './paths'\nconst app = express()\napp.get(ALL, list)\n"
  const paths = `export const ALL = ${many('PART')}\nconst PART = ${many('ALL')}\n`
  expect(routesOf(`\n=== app.ts\n${routes}=== paths.ts\n${paths}`)).toHaveLength(1)
})
