import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { exampleRepo, SHOP, STACKS } from '../../../test/support/example-apps.ts'
import { runGit, scratchHome, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { languageOf } from '../../packs/registry.ts'
import { analyze } from '../analyze.ts'

scratchHome()

/** Returns the entry points of a change, by key. Files that are empty afterwards are deleted. */
function entriesOf(before: Record<string, string>, after: Record<string, string>) {
  const repo = scratchRepo(before)
  writeFiles(repo, after)
  for (const [path, text] of Object.entries(after)) if (!text) rmSync(join(repo, path))
  const { entries } = analyze(repo, { atlas: null })
  return Object.fromEntries(entries.map(({ key, change, implFile }) => [key, implFile ? [change, implFile] : change]))
}

test.each(STACKS.map((stack) => [[stack.api.name, stack.jobs.name].join(' and '), stack] as const))(
  'finds the route and the job that call a changed function with %s',
  (_, stack) => {
    const { root, files } = exampleRepo(stack)
    for (const [path, text] of files) {
      const fn =
        path.includes('service') &&
        languageOf(path)
          .functions(text)
          .find(({ name }) => /^earn_?points$/i.test(name))
      if (fn) writeFiles(root, { [path]: text.split('\n').toSpliced(fn.line, 0, '    audit()').join('\n') })
    }
    const route = SHOP.routes.find(({ service }) => service === 'earnPoints')!
    const job = SHOP.jobs.find(({ service }) => service === 'earnPoints')!
    const keys = [stack.api.key?.(route) ?? `POST ${route.path}`, stack.jobs.key?.(job) ?? `Job ${job.name}`]
    const { entries } = analyze(root, { atlas: null })
    expect(Object.fromEntries(entries.map(({ key, change }) => [key, change]))).toEqual(
      Object.fromEntries(keys.map((key) => [key, expect.stringMatching(/^behaviour changed via earn_?points\(\)$/i)])),
    )
  },
)

test('finds the methods of a handler that another file exports', () => {
  const handler =
    "export default function pay(req, res) {\n  if (req.method !== 'POST') return res.status(405).end()\n}\n"
  const found = entriesOf(
    { 'src/pay.ts': handler, 'src/refund.ts': handler },
    {
      'pages/api/pay.ts': "export { default } from '../../src/pay'\n",
      'pages/api/refund.ts': "import refund from '../../src/refund'\n\nexport default refund\n",
    },
  )
  expect(found).toEqual({ 'POST /api/pay': 'added', 'POST /api/refund': 'added' })
})

test('tells a new method of a handler from one to which it is restricted', () => {
  const handler = (...lines: string[]) => ['export default async (req, res) => {', ...lines, '}\n'].join('\n')
  const list = ["  if (req.method === 'GET') {", '    return res.json(await list())', '  }']
  const place = ["  if (req.method === 'POST') {", '    return res.json(await place(req.body))', '  }']
  const reject = '  res.status(405).end()'
  const found = entriesOf(
    {
      'pages/api/orders.ts': handler(...list, reject),
      'pages/api/pay.ts': handler('  res.json(await pay(req.body))'),
    },
    {
      'pages/api/orders.ts': handler(...list, ...place, reject),
      'pages/api/pay.ts': handler(
        "  if (req.method !== 'POST') return res.status(405).end()",
        '  res.json(await pay(req.body))',
      ),
    },
  )
  expect(found).toEqual({ 'POST /api/orders': 'added', 'POST /api/pay': 'handler changed' })
})

test('relates a change only to the HTTP methods whose code it edits', () => {
  const service = (name: string, value: number) => `export const ${name} = () => {\n  return ${value}\n}\n`
  const page = (...lines: string[]) => `import { cancel, list } from '../../src/service'

const LIMIT = 10

const show = (req, res) => {
  res.json(list(LIMIT))
}

const remove = (req, res) => {
${lines.join('\n')}
  res.json(cancel())
}

export default function answer(req, res) {
  if (req.method === 'GET') {
    return show(req, res)
  }
  if (req.method === 'DELETE') {
    return remove(req, res)
  }
  res.status(405).end()
}
`
  const view = (...lines: string[]) => `@app.route("/shops", methods=["GET", "POST"])
def shops():
    if request.method == "POST":
${lines.join('\n')}
        return add()
    return find()
`
  const before = {
    'pages/api/carts.ts': page(),
    'pages/api/orders.ts': page().replaceAll('src/service', 'src/orders'),
    'pages/api/items.ts': page(),
    'pages/api/pay.ts': "export { default } from '../../src/pay'\n",
    'pages/api/shops.ts': page().replace('cancel, list', 'cancel') + "import { list } from '../../src/shops'\n",
    'src/orders.ts': service('list', 1) + service('cancel', 1),
    'src/pay.ts': page(),
    'src/service.ts': service('list', 1) + service('cancel', 1),
    'shops.py': view(),
  }
  const after = {
    'pages/api/carts.ts': page('  log()').replace('cancel,', 'cancel, log,'),
    'pages/api/items.ts': page().replace('10', '20'),
    'pages/api/shops.ts': page().replace('cancel, list', 'cancel') + "import { list } from '../../src/carts'\n",
    'src/orders.ts': service('list', 1) + service('cancel', 2),
    'src/pay.ts': page().replace('    return remove', '    log()\n    return remove'),
    'shops.py': view('        log()'),
  }
  expect(entriesOf(before, after)).toEqual({
    'DELETE /api/carts': 'handler changed',
    'DELETE /api/orders': 'behaviour changed via cancel()',
    'DELETE /api/pay': 'handler changed',
    'GET /api/items': 'handler changed',
    'GET /api/shops': 'handler changed',
    'POST /shops': 'handler changed',
  })
})

test('ignores the new names of routers and handlers', () => {
  const orders = (router: string, ...more: string[]) =>
    [
      `const ${router} = Router()`,
      `${router}.get('/orders', (req, res) => res.json(list()))`,
      `${router}.post('/orders', ${more.join('')}(req, res) => res.json(place()))`,
    ].join('\n')
  const carts = (router: string) =>
    `${router} = Blueprint("carts", __name__)\n\n\n@${router}.get("/carts")\ndef carts():\n    return find()\n`
  const urls = (view: string, type: string) =>
    `from . import views\n\nurlpatterns = [\n    path("shops", views.${view}),\n    path("users", views.${type}.as_view()),\n]\n`
  const views = (view: string, type: string) =>
    `def ${view}(request):\n    return find()\n\n\nclass ${type}(View):\n    def get(self, request):\n        return all()\n`
  const before = {
    'orders.ts': orders('router'),
    'carts.py': carts('bp'),
    'shop/urls.py': urls('shops', 'Users'),
    'shop/views.py': views('shops', 'Users'),
  }
  const after = {
    'orders.ts': orders('ordersRouter', 'isUser, '),
    'carts.py': carts('carts_bp'),
    'shop/urls.py': urls('list_shops', 'UserList'),
    'shop/views.py': views('list_shops', 'UserList'),
  }
  expect(entriesOf(before, after)).toEqual({ 'POST /orders': 'handler changed' })
})

test('finds what changed in each route, with the paths where its router is mounted', () => {
  const orders = (...lines: string[]) =>
    ["import { cancel, list } from './service'", 'const router = Router()', ...lines, 'export default router'].join(
      '\n',
    )
  const untouched = ["router.get('/', list)", "router.post('/cancel', requireUser, cancel)"]
  const [edited, body] = ["router.put('/:id', async (req, res) => {", '  res.json(await save(req.body))']
  const service = ['export function list() {', '  return all()', '}', 'export function cancel() {', '  drop()', '}']
  const found = entriesOf(
    {
      // It comes first and mounts the router elsewhere, but is only a test.
      'src/__tests__/app.ts': "import orders from '../orders/routes'\napp.use('/test', orders)\n",
      'src/api.ts': "import orders from './orders/routes'\nrouter.use('/orders', orders)\nexport default router\n",
      'src/app.ts': "import api from './api'\napp.use('/api', api)\n",
      'src/orders/routes.ts': orders(...untouched, edited, body, '})'),
      'src/orders/service.ts': service.join('\n'),
    },
    {
      'src/orders/routes.ts': orders(...untouched, edited, '  check(req)', body, '})', "router.delete('/:id', remove)"),
      'src/orders/service.ts': service.toSpliced(4, 0, '  refund()').join('\n'),
      'src/users/routes.ts': "router.get('/users', list)\nrouter.post('/users', add)\n",
      'tests/server.ts': "app.get('/stub', answer)\n",
    },
  )
  expect(found).toEqual({
    'POST /api/orders/cancel': 'behaviour changed via cancel()',
    'PUT /api/orders/:id': 'handler changed',
    'DELETE /api/orders/:id': 'added',
    'GET /users': 'added',
    'POST /users': 'added',
  })
})

test('finds handlers that are methods of the router, or that a function wraps', () => {
  const routes = (...extra: string[]) =>
    [
      "import * as ordersController from './orders'",
      'const orders = withErrors(ordersController)',
      "app.get('/orders', orders.list)",
      "const controllers = require('./controllers')",
      "app.get('/carts', controllers.carts.list)",
      "export const first = procedure.route({ method: 'GET', path: '/first' }).handler(ordersController.list)",
      'class Shops {',
      '  constructor() {',
      "    app.route({ method: 'get', path: '/shops', handler: this.list })",
      '  }',
      '  async list() {',
      ...extra,
      '  }',
      '}',
    ].join('\n')
  const list = (value: number) => `export function list() {\n  return ${value}\n}\n`
  const before = {
    'src/routes.ts': routes(),
    'src/orders.ts': list(1),
    'src/carts.ts': list(1),
    'src/controllers.js': "const All = module.exports\n\nAll.carts = require('./carts')\n",
  }
  const after = { 'src/routes.ts': routes('    log()'), 'src/orders.ts': list(2), 'src/carts.ts': list(2) }
  expect(entriesOf(before, after)).toEqual({
    'GET /carts': 'behaviour changed via list()',
    'GET /first': 'handler changed',
    'GET /orders': 'behaviour changed via list()',
    'GET /shops': 'handler changed',
  })
})

test('finds the module of a handler that a table of routes names', () => {
  const action = (limit: number) =>
    ['module.exports = {', '  async fn(inputs) {', `    return find(${limit})`, '  },', '}'].join('\n')
  const before = {
    'config/routes.js':
      "module.exports.routes = {\n  'GET /orders': 'orders/index',\n  'GET /carts': 'carts/index',\n}\n",
    'api/controllers/carts/index.js': action(1),
    'api/controllers/orders/index.js': action(1),
  }
  expect(entriesOf(before, { 'api/controllers/orders/index.js': action(2) })).toEqual({
    'GET /orders': 'handler changed',
  })
})

test("doesn't take the methods of other routes for functions that a route calls", () => {
  const routes = (text: string) =>
    ['orders', 'carts', text]
      .flatMap((name) => [
        'server.route({',
        "  method: 'GET',",
        `  path: '/${name.slice(0, 5)}',`,
        '  async handler(request, h) {',
        '    const pageOf = (page) => {',
        `      return '${name}'`,
        '    }',
        '    return h.view(pageOf(1))',
        '  },',
        '})',
      ])
      .join('\n')
  expect(entriesOf({ 'src/routes.js': routes('shops') }, { 'src/routes.js': routes('shops of all') })).toEqual({
    'GET /shops': 'handler changed',
  })
})

test("doesn't take the registration of a route for a call of its class's own get()", () => {
  const routes = (limit: number) =>
    [
      "const Router = require('koa-router')",
      "const router = new Router({ prefix: '/orders' })",
      'class Orders {',
      '  static async list(ctx) {',
      '    ctx.body = await all()',
      '  }',
      '  static async get(ctx) {',
      `    ctx.body = await find(ctx.params.id, ${limit})`,
      '  }',
      '}',
      "router.get('/', isUser, Orders.list)",
      "router.get('/:id', isUser, Orders.get)",
    ].join('\n')
  expect(entriesOf({ 'src/routes.js': routes(1) }, { 'src/routes.js': routes(2) })).toEqual({
    'GET /orders/:id': 'handler changed',
  })
})

test('reports only the changed method of a path', () => {
  const router = (...extra: string[]) =>
    ["router.route('/orders')", '  .get((req, res) => {', '    list()', ...extra, '  })', '  .post(add)'].join('\n')
  const entries = entriesOf({ 'src/routes.ts': router() }, { 'src/routes.ts': router('    log()') })
  expect(entries).toEqual({ 'GET /orders': 'handler changed' })
})

test("doesn't relate a removed method to the one above it", () => {
  const orders = (...removed: string[]) =>
    ['class Orders:', '    def find(self):', '        one()', '', ...removed, '', 'def two():', '    pass'].join('\n')
  const routes = "from orders import Orders\n@app.get('/orders')\ndef all():\n    return Orders().find()\n"
  const files = { 'routes.py': routes, 'orders.py': orders('    def drop(self):', '        two()', '') }
  expect(entriesOf(files, { 'orders.py': orders() })).toEqual({})
})

test('recognizes a route whose own path now includes the prefix of its router', () => {
  const app = "import orders from './orders'\napp.use('/api', orders)\n"
  const router = "const router = Router()\nexport default router\nrouter.get('/mine', list)\n"
  const more = "router.get('/api/all', list)\n"
  const now = { 'src/app.ts': app.replace('/api', '/'), 'src/orders.ts': router.replace('/mine', '/api/mine') + more }
  expect(entriesOf({ 'src/app.ts': app, 'src/orders.ts': router }, now)).toEqual({
    'GET /api/mine': 'handler changed',
    'GET /api/all': 'added',
  })
})

test("doesn't report routes whose documentation changed, and knows a route whose parameter was renamed", () => {
  const view = (version: string, id: string, limit = 10) =>
    [
      'bp = Blueprint("orders", __name__)\n\n@bp.route("/orders")\ndef orders():',
      `    """List the orders.\n\n    {"version": "${version}"}\n    """\n    return find(${limit})\n`,
      `@bp.route("/orders/<${id}>")\ndef order(${id}):\n    return find(${id})\n`,
    ].join('\n')
  expect(entriesOf({ 'orders.py': view('1', 'id') }, { 'orders.py': view('2', 'order_id') })).toEqual({
    'GET /orders/:order_id': 'handler changed',
  })
  expect(entriesOf({ 'orders.py': view('1', 'id') }, { 'orders.py': view('1', 'id', 20) })).toEqual({
    'GET /orders': 'handler changed',
  })
})

test('ignores decorators that describe an API, and the new name of url()', () => {
  const views = (description: string, limit: number) =>
    [
      `PARAMETERS = ["${description}"]\n\n`,
      `@extend_schema_view(\n    list=extend_schema(\n        summary="${description}",`,
      '        parameters=PARAMETERS,\n    ),\n)\nclass Orders(APIView):\n    def get(self, request):\n        return find()\n\n',
      `class Carts(APIView):\n    @swagger_auto_schema(tags=["${description}"])`,
      `    def get(self, request):\n        return find()\n\n    def post(self, request):\n        return add(${limit})`,
    ].join('\n')
  const urls = (path: string, regex: string) =>
    [
      'urlpatterns = [',
      `    ${regex}(\n        fr"^orders/{ID}/$",\n        Orders.as_view(),\n    ),`,
      `    ${path}, Carts.as_view()),`,
      ']',
    ].join('\n')
  const before = {
    'manage.py': '',
    'shop/urls.py': `from .views import Carts, Orders\n\n${urls('url(r"^carts/$"', 'url')}`,
    'shop/views.py': views('Lists them', 1),
  }
  const after = {
    'shop/urls.py': `from .views import Carts, Orders\n\n${urls('path("carts/"', 're_path')}`,
    'shop/views.py': views('Lists them all', 2),
  }
  expect(entriesOf(before, after)).toEqual({ 'POST /carts': 'handler changed' })
})

test("doesn't take a method of a held object for the class's own", () => {
  const service = (value: number) =>
    [
      'export class Orders {',
      '  async update() {',
      `    return ${value}`,
      '  }',
      '  async remove() {',
      '    await this.db.tableOf(Order).update({ removed: true })',
      '  }',
      '}',
    ].join('\n')
  const routes = [
    "import { Orders } from './orders'",
    'const orders = new Orders(db)',
    "router.put('/orders', (req, res) => orders.update())",
    "router.delete('/orders', (req, res) => orders.remove())",
  ].join('\n')
  const before = { 'src/routes.ts': routes, 'src/orders.ts': service(1) }
  expect(entriesOf(before, { 'src/orders.ts': service(2) })).toEqual({
    'PUT /orders': 'behaviour changed via update()',
  })

  const views = (value: number) => `
class Show(APIView):
    def get(self, request):
        return ${value}

class Drop(APIView):
    def post(self, request):
        return self.drop(request)

    def drop(self, request):
        return request.data.get("id")
`
  const table = "urlpatterns = [path('show', views.Show.as_view()), path('drop', views.Drop.as_view())]\n"
  const files = { 'shop/urls.py': `from . import views\n\n${table}`, 'shop/views.py': views(1) }
  expect(entriesOf(files, { 'shop/views.py': views(2) })).toEqual({ 'GET /show': 'handler changed' })
})

test('distinguishes methods with the same name by their classes', () => {
  const models = (extra: string) =>
    `class Order(Model):\n    def serialize(self):\n        return self.data()\n\n    def data(self):\n        return {${extra}}\n\n\nclass Shop(Model):\n    def serialize(self):\n        return {}\n`
  const view = (type: string, name: string) =>
    `from .models import ${type}\n\nbp = Blueprint("${name}", __name__)\n\n@bp.route("/${name}")\ndef show():\n    found = ${type}(1)\n    return found.serialize()\n`
  const before = {
    'shop/models.py': models(''),
    'shop/orders.py': view('Order', 'orders'),
    'shop/shops.py': view('Shop', 'shops'),
  }
  expect(entriesOf(before, { 'shop/models.py': models('"id": 1') })).toEqual({
    'GET /orders': 'behaviour changed via serialize()',
  })
})

test('attributes an inherited method to the class that declares it, also in the file of the changed one', () => {
  const models = (extra: string) => `from .db import Base

class Row:
    @classmethod
    def create(cls):
        return cls()

class Order(Base, Row):
    @classmethod
    def create(cls):
        ${extra}return super().create()

    @classmethod
    def again(cls):
        return cls.create()

class Code(Base, Row):
    @classmethod
    def make(cls):
        return cls.create()
`
  const view = (name: string, call: string) =>
    `from .models import Code, Order\n\n@bp.route("/${name}")\ndef ${name}():\n    return ${call}()\n`
  const before = {
    'shop/models.py': models(''),
    'shop/orders.py': view('orders', 'Order.create') + view('again', 'Order.again'),
    'shop/codes.py': view('codes', 'Code.create') + view('made', 'Code.make'),
  }
  const after = { 'shop/models.py': models('log(cls)\n        ') }
  expect(entriesOf(before, after)).toEqual({
    'GET /orders': 'behaviour changed via create()',
    'GET /again': 'behaviour changed via again()',
  })
  const repo = scratchRepo(before)
  writeFiles(repo, after)
  expect(analyze(repo, { atlas: null }).impacted.map(({ file, impact }) => [file, impact.kind])).toEqual([
    ['shop/orders.py', 'affected'],
    ['shop/codes.py', 'unaffected'],
  ])
})

test('distinguishes the functions that a route takes from a factory', () => {
  const orders = `export function createOrders(db) {
  return bind({ list, remove, place }, { db })
}
async function list({ db }) {
  return db.all()
}
async function remove({ db }) {
  return db.drop()
}
`
  const routes = `import { createOrders } from './orders'
const app = new Hono()
app.get('/orders', async (c) => {
  const { list } = createOrders(c.db)
  return c.json(await list())
})
app.delete('/orders', async (c) => {
  const orders = createOrders(c.db)
  return c.json(await orders.remove())
})
app.delete('/carts', async (c) => c.json(await clear(createOrders(c.db))))
`
  const after = { 'src/orders.ts': orders.replace('db.drop()', 'db.drop(1)') }
  expect(entriesOf({ 'src/orders.ts': orders, 'src/routes.ts': routes }, after)).toEqual({
    'DELETE /carts': 'behaviour changed via createOrders()',
    'DELETE /orders': 'behaviour changed via createOrders()',
  })
})

test('ignores refactored functions, and new options that a route leaves out', () => {
  const routes = [
    "import { cancel, list, opened, recent, track } from './service'",
    "router.get('/orders', (req, res) => res.json(list(1)))",
    "router.get('/recent', (req, res) => res.json(recent(1)))",
    "router.get('/opened', (req, res) => res.json(opened(1)))",
    "router.get('/open', (req, res) => res.json(list(1, { isOpen: true })))",
    "router.get('/both', (req, res) => res.json([list(1), list(1, { isOpen: true })]))",
    "router.put('/orders', (req, res) => res.json(cancel(1)))",
    "router.post('/orders', (req, res) => res.json(track(1)))",
  ]
  const renaming = [
    "import { list as find } from './service'",
    "router.get('/found', (req, res) => res.json(find(1, { isOpen: true })))",
  ]
  const serviceOf = (options: string, filter: string, type: string, saves: string, total: number) =>
    [
      `export function list(id: number${options}) {\n${filter}  return all(id)\n}`,
      `export function cancel(id: ${type}) {\n  return ${saves}(id)\n}`,
      `function ${saves}(id: number) {\n  return id\n}`,
      `export function track(id: number) {\n  return id + ${total}\n}`,
      `export function recent(id: number) {\n  return list(id)\n}`,
      `export function opened(id: number) {\n  return list(id${options && ', { isOpen: true }'})\n}`,
    ].join('\n')
  const found = entriesOf(
    {
      'src/routes.ts': routes.join('\n'),
      'src/search.ts': renaming.join('\n'),
      'src/service.ts': serviceOf('', '', 'number', 'save', 1),
    },
    {
      'src/service.ts': serviceOf(
        ', { isOpen }: Filter = {}',
        '  if (isOpen) {\n    return open(id)\n  }\n',
        'OrderId',
        'store',
        2,
      ),
    },
  )
  expect(found).toEqual({
    'GET /open': 'behaviour changed via list()',
    'GET /opened': 'behaviour changed via opened()',
    'GET /both': 'behaviour changed via list()',
    'GET /found': 'behaviour changed via list()',
    'POST /orders': 'behaviour changed via track()',
  })
})

test('ignores a new implementation of an interface, unless it replaces another one', () => {
  const gateway = (name: string, total = 1) =>
    `import { Gateway } from './gateway'\nexport class ${name} implements Gateway {\n  pay() {\n    return ${total}\n  }\n}\n`
  const before = {
    'src/gateway.ts': 'export interface Gateway {\n  pay(): number\n}\n',
    'src/card.ts': gateway('Card'),
    'src/routes.ts': [
      "import type { Gateway } from './gateway'",
      'export function addRoutes(router: Router, gateway: Gateway) {',
      "  router.post('/pay', (req, res) => res.json(gateway.pay()))",
      '}',
    ].join('\n'),
  }
  expect(entriesOf(before, { 'src/cash.ts': gateway('Cash', 2) })).toEqual({})
  expect(entriesOf(before, { 'src/cash.ts': gateway('Cash', 2), 'src/card.ts': '' })).toEqual({
    'POST /pay': 'behaviour changed via pay()',
  })
})

test('finds new functions that unchanged code calls because of another import', () => {
  const route = (name: string) => `app.get('/${name}', (req, res) => res.json(${name}()))\n`
  const sum = (name: string, total: number) => `export function ${name}() {\n  return ${total}\n}\n`
  const before = {
    'src/a.ts': `import { total } from './total'\n${route('total')}`,
    'src/b.ts': `import { rest } from './sums'\n${route('rest')}`,
    'src/sums.ts': "export { rest } from './rest'\n",
    'src/total.ts': sum('total', 1),
    'src/rest.ts': sum('rest', 1),
    'shop/app.py': 'from shop.orders import pay\n\n@app.post("/pay")\ndef post():\n    pay(1)\n',
    'shop/orders.py': 'def pay(order):\n    order.save()\n',
  }
  const after = {
    'src/a.ts': `import { total } from './new-total'\n${route('total')}`,
    'src/sums.ts': "export { rest } from './new-rest'\n",
    'src/new-total.ts': sum('total', 2),
    'src/new-rest.ts': sum('rest', 2),
    'shop/app.py': 'from shop.cards import pay\n\n@app.post("/pay")\ndef post():\n    pay(1)\n',
    'shop/cards.py': 'def pay(order):\n    charge(order)\n',
  }
  expect(entriesOf(before, after)).toEqual({
    'GET /total': 'behaviour changed via total()',
    'GET /rest': 'behaviour changed via rest()',
    'POST /pay': 'behaviour changed via pay()',
  })
})

test('finds functions that lose a decorator, or that use something else under a new name', () => {
  const routes = [
    "import { owner, price } from './orders'",
    "router.get('/price', (req, res) => res.json(price(1)))",
    "router.get('/owner', (req, res) => res.json(owner(1)))",
  ]
  const ordersOf = (rates: string, user: string) =>
    [
      `export function price(order) {\n  return ${rates}.full * order.total\n}`,
      `export function owner(order) {\n  return order.${user}\n}`,
    ].join('\n')
  const usersOf = (user: string) => `export function find(id) {\n  const ${user} = all.get(id)\n  return ${user}\n}\n`
  const payOf = (decorator: string) => `${decorator}def pay(order):\n    order.save()\n`
  const before = {
    'src/routes.ts': routes.join('\n'),
    'src/orders.ts': ordersOf('rates', 'user'),
    'src/rates.ts': 'export const rates = {\n  full: 1,\n}\n',
    'src/users.ts': usersOf('user'),
    'shop/app.py': 'from shop.orders import pay\n\n@app.post("/pay")\ndef post():\n    pay(1)\n',
    'shop/orders.py': payOf('@atomic\n'),
  }
  const after = {
    'src/orders.ts': ordersOf('prices', 'seller'),
    'src/rates.ts': 'export const prices = {\n  full: 2,\n}\n',
    'src/users.ts': usersOf('seller'),
    'shop/orders.py': payOf(''),
  }
  expect(entriesOf(before, after)).toEqual({
    'GET /price': 'behaviour changed via price()',
    'GET /owner': 'behaviour changed via owner()',
    'POST /pay': 'behaviour changed via pay()',
  })
})

test('finds the route among hundreds of files that name a changed function', () => {
  const use = (text: string) => `import { audit } from '../service'\n${text}`
  const callers = Array.from({ length: 350 }, (_, n) => [`src/a${n}/use.ts`, use('export const use = () => audit()\n')])
  const before = {
    ...Object.fromEntries(callers),
    'src/zone/start.ts': use("const app = express()\napp.get('/zones', () => audit())\n"),
    'src/service.ts': 'export function audit() {\n  log()\n}\n',
  }
  expect(entriesOf(before, { 'src/service.ts': 'export function audit() {\n  log(1)\n}\n' })).toEqual({
    'GET /zones': 'behaviour changed via audit()',
  })
})

test('lists a route under its new address if its file was renamed', () => {
  const orders = 'app/api/orders/route.ts'
  const route = 'export async function GET() {\n  return Response.json(await findAll())\n}\n'
  const repo = scratchRepo({ [orders]: route, 'src/carts.ts': "router.get('/carts', list)\n" })
  mkdirSync(join(repo, 'app/api/v2/orders'), { recursive: true })
  runGit(repo, 'mv', orders, 'app/api/v2/orders/route.ts')
  runGit(repo, 'mv', 'src/carts.ts', 'src/cart-routes.ts')
  expect(analyze(repo, { atlas: null }).entries.map(({ key, change }) => [key, change])).toEqual([
    ['GET /api/v2/orders', 'added'],
  ])
})

test('ignores routes that were only moved to another file', () => {
  const route = (name: string, call: string) => `app.get('/${name}', (req, res) => {\n  res.json(${call})\n})\n`
  const moved = `${route('orders', 'find()')}${route('carts', 'all()')}`.replace(/^(?=.)/gm, '  ')
  expect(
    entriesOf(
      { 'src/index.ts': route('orders', 'find()') + route('carts', 'find()') + route('health', '1') },
      { 'src/index.ts': route('health', '1'), 'src/app.ts': `function start(app) {\n${moved}}\n` },
    ),
  ).toEqual({ 'GET /carts': 'handler changed' })
  const router = (path: string) => `router.get('${path}', (req, res) => {\n  res.json(find(req))\n})\n`
  expect(
    entriesOf(
      {
        'routes/index.js': "app.use('/api/orders', require('./orders'))\n",
        'routes/orders.js': `module.exports = router\n${router('/:id')}`,
      },
      { 'routes/index.js': '', 'routes/orders.js': '', 'src/orders.ts': router('/api/orders/:order') },
    ),
  ).toEqual({ 'GET /api/orders/:order': 'handler changed' })
  const app = (module: string) =>
    `from fastapi import FastAPI\nimport ${module}\napp = FastAPI()\napp.include_router(${module}.router)\n`
  const view = (name: string) => `@router.get("/${name}")\ndef ${name}(id):\n    return find("${name}", id)\n\n\n`
  const views = (...names: string[]) =>
    `from fastapi import APIRouter\nrouter = APIRouter()\n\n\n${names.map(view).join('')}`
  expect(
    entriesOf(
      { 'app.py': app('shop'), 'shop.py': views('orders', 'carts') },
      { 'app.py': app('store'), 'shop.py': '', 'store.py': views('orders', 'carts', 'users') },
    ),
  ).toEqual({ 'GET /users': 'added' })
})

test('ignores functions that were copied to the old folder of a renamed file', () => {
  const user = 'func userOf(r *http.Request) string {\n\treturn auth.User(r)\n}\n'
  const rest = 'func total(o Order) int {\n\treturn o.Price * o.Count\n}\n'
  const routes = `package api
func routes(r *gin.Engine) {
	r.GET("/me", show)
}
func show(r *http.Request) {
	send(userOf(r))
}
`
  const before = { 'go.mod': 'module shop\n', 'api/routes.go': routes, 'api/orders.go': `package api\n${rest}${user}` }
  const repo = scratchRepo(before)
  mkdirSync(join(repo, 'orders'))
  runGit(repo, 'mv', 'api/orders.go', 'orders/orders.go')
  writeFiles(repo, { 'api/user.go': `package api\n${user}` })
  expect(analyze(repo, { atlas: null }).entries).toEqual([])
})

test("doesn't list a route as new if it only accepts more methods", () => {
  const views = (decorator: string) => `${decorator}def preview(request):\n    return show(request)\n`
  const before = {
    'shop/urls.py':
      "from django.urls import path\nfrom shop import views\n\nurlpatterns = [path('preview/', views.preview)]\n",
    'shop/views.py': views('@require_POST\n'),
  }
  expect(entriesOf(before, { 'shop/views.py': views('') })).toEqual({
    'ALL /preview': 'handler changed',
  })
})

test('lists a route as new if only the line with its address changed', () => {
  const route = (path: string) => ({ 'app.py': `@app.get(\n    "${path}",\n)\ndef show(id):\n    return find(id)\n` })
  expect(entriesOf(route('/orders/{id}/binary'), route('/orders/{id}/data'))).toEqual({
    'GET /orders/:id/data': 'added',
  })
  expect(entriesOf(route('/orders/{id}'), route('/orders/{order}'))).toEqual({
    'GET /orders/:order': 'handler changed',
  })
})

test('finds routes whose decorators or prefix changed elsewhere', () => {
  const orders = (path: string, role: string) => `@Roles('${role}')
@Controller('${path}')
export class Orders {
  @Get()
  list() {
    return all()
  }
}

@Controller('carts')
export class Carts {
  @Roles('${role}')
  @Post()
  add() {
    return one()
  }

  @Get()
  list() {
    return all()
  }
}
`
  const app = (prefix: string) =>
    `const app = require('express')()\napp.use('${prefix}', require('./users'))\napp.get('/health', (req, res) => res.json(1))\napp.use(require('./config').ADMIN, require('./admin'))\n`
  const users = "const router = require('express').Router()\nrouter.get('/users', list)\nmodule.exports = router\n"
  const before = {
    'src/orders.controller.ts': orders('orders', 'user'),
    'admin.js': users.replace('/users', '/pages'),
    'app.js': app('/api'),
    'config.js': "exports.ADMIN = '/admin'\n",
    'users.js': users,
  }
  expect(entriesOf(before, { 'config.js': "exports.ADMIN = '/manage'\n" })).toEqual({ 'GET /manage/pages': 'added' })
  expect(entriesOf(before, { 'src/orders.controller.ts': orders('orders', 'admin') })).toEqual({
    'GET /orders': 'handler changed',
    'POST /carts': 'handler changed',
  })
  const open = orders('orders', 'user').replace(/ *@Roles.*\n/g, '')
  expect(entriesOf(before, { 'src/orders.controller.ts': open })).toEqual({
    'GET /orders': 'handler changed',
    'POST /carts': 'handler changed',
  })
  expect(entriesOf(before, { 'src/orders.controller.ts': orders('sales', 'user'), 'app.js': app('/v2') })).toEqual({
    'GET /sales': 'added',
    'GET /v2/users': 'added',
  })
})

test('finds routes whose functions read an edited constant', () => {
  const orders = (limit: number, vat: number) =>
    [
      `const LIMIT = ${limit}`,
      `const rates = {\n  vat: ${vat},\n}`,
      'export function list() {\n  return find(LIMIT)\n}',
      'export function total(order) {\n  return order.price * rates.vat\n}',
      `const VERSION = '1.0.${limit}'`,
      'export function count() {\n  return size(order.LIMIT, VERSION)\n}',
      'export class Pages {',
      `  private size = ${limit}`,
      '  show() {\n    return page(this.size)\n  }',
      '}',
    ].join('\n')
  const route = (call: string) => `app.get('/${call.replace(/\W.*/, '')}', (req, res) => res.json(${call}))`
  const before = {
    'src/orders.ts': orders(1, 1),
    'src/app.ts': [
      "import { count, list, Pages, total } from './orders'",
      'const pages = new Pages()',
      ...['list()', 'total(1)', 'count()', 'pages.show()'].map(route),
    ].join('\n'),
  }
  expect(entriesOf(before, { 'src/orders.ts': orders(2, 1) })).toEqual({
    'GET /list': 'behaviour changed via list()',
    'GET /pages': 'behaviour changed via show()',
  })
  expect(entriesOf(before, { 'src/orders.ts': orders(1, 2) })).toEqual({
    'GET /total': 'behaviour changed via total()',
  })
  const withTax = orders(1, 1).replace('vat', 'tax: 1,\n  vat')
  expect(entriesOf({ ...before, 'src/orders.ts': withTax }, { 'src/orders.ts': orders(1, 1) })).toEqual({
    'GET /total': 'behaviour changed via total()',
  })
  const withTimer = `let timer\n${orders(1, 1)}`
  expect(entriesOf({ ...before, 'src/orders.ts': withTimer }, { 'src/orders.ts': orders(1, 1) })).toEqual({})
})

test('ignores another way to import the same', () => {
  const routes = (imports: string, model: string, time: string) =>
    `${imports}\n\n@app.get("/orders")\ndef list(user: ${model} = Depends(current)):\n    return ${model}.find(${time}.now())\n`
  const before = routes('import datetime\nfrom shop.models import Order', 'Order', 'datetime.datetime')
  const after = routes('from datetime import datetime\n\nfrom shop import models', 'models.Order', 'datetime')
  expect(entriesOf({ 'shop/api.py': before }, { 'shop/api.py': after })).toEqual({})
  const other = after.replace('from shop import', 'from store import')
  expect(entriesOf({ 'shop/api.py': before }, { 'shop/api.py': other })).toEqual({ 'GET /orders': 'handler changed' })

  const script = (imports: string, orders: string) => `${imports}\nrouter.get('/orders', ${orders}.list)\n`
  const files = { 'src/shop.js': 'exports.orders = {\n  list(req, res) {},\n}\n' }
  const earlier = { 'src/routes.js': script("const shop = require('./shop')", 'shop.orders') }
  const now = { 'src/routes.js': script("import { orders } from './shop'", 'orders') }
  expect(entriesOf({ ...files, ...earlier }, now)).toEqual({})
})

test('ignores constants that replace their values, and the other way round', () => {
  const routes = "import { list, wait } from './orders'\napp.get('/orders', (req, res) => res.json([list(), wait()]))"
  const ordersOf = (constant: string, limit: string, time: string) =>
    `${constant}\nexport function list() {\n  return find(${limit})\n}\nexport function wait() {\n  return after(${time})\n}`
  const before = { 'src/app.ts': routes, 'src/orders.ts': ordersOf('const LIMIT = 5', 'LIMIT', 'seconds(20)') }
  expect(entriesOf(before, { 'src/orders.ts': ordersOf('const TIME = seconds(20)', '5', 'TIME') })).toEqual({})
  expect(entriesOf(before, { 'src/orders.ts': ordersOf('const TIME = seconds(30)', '5', 'TIME') })).toEqual({
    'GET /orders': 'behaviour changed via wait()',
  })
})

test('finds routes for which a framework calls a changed method', () => {
  const guard = (role: string) =>
    `export class RolesGuard {\n  canActivate(context) {\n    return isA(context, '${role}')\n  }\n}\n`
  const user = (scope: string) =>
    `class User:\n    def __call__(self, token):\n        return find(token, "${scope}")\n`
  const before = {
    'src/guard.ts': guard('user'),
    'src/orders.ts': `import { RolesGuard } from './guard'

@Controller('orders')
export class Orders {
  @UseGuards(AuthGuard('jwt'), RolesGuard)
  @Get()
  list() {
    return all()
  }

  @Post()
  add() {
    return one()
  }
}
`,
    'shop/user.py': user('all'),
    'shop/app.py': `from fastapi import Depends, FastAPI
from shop.user import User

app = FastAPI()

@app.get("/me")
def me(user=Depends(User())):
    return user

@app.get("/health")
def health():
    return 1
`,
  }
  expect(entriesOf(before, { 'src/guard.ts': guard('admin'), 'shop/user.py': user('own') })).toEqual({
    'GET /orders': 'behaviour changed via canActivate()',
    'GET /me': 'behaviour changed via __call__()',
  })
})

test('finds the handlers of entry points that a schema or a route table only names', () => {
  const schema = 'type Mutation {\n  cancel: Order\n  find(\n    id: ID!,\n  ): Order\n  list: [Order]\n}\n'
  const view = [
    '@require_POST',
    'def cancel(',
    '    request,',
    '):',
    '    order = find(request)',
    '    return drop(order)',
  ]
  expect(
    entriesOf(
      {
        'schema.graphql': schema,
        'src/resolvers.ts': 'export default {\n  Mutation: {\n    place: () => 1,\n    cancel: () => 1,\n  },\n}\n',
        'shop/urls.py':
          "from . import views\n\nurlpatterns = [\n    path('cancel/', views.cancel),\n    path('all/', views.all),\n]\n",
        'shop/views.py': `${view.join('\n')}\n\ndef all(request):\n    return []\n`,
      },
      {
        'schema.graphql': schema
          .replace(/\(.*,\n {2}\)/s, '(id: ID!)')
          .replace('list:', 'list(page: Int):')
          .replace('}', '  place: Order\n}'),
        'shop/views.py': `${view.toSpliced(5, 0, '    refund(order)').join('\n')}\n\ndef all(request):\n    return []\n`,
      },
    ),
  ).toEqual({
    'Mutation.list': 'resolver changed',
    'Mutation.place': ['added', 'src/resolvers.ts'],
    'POST /cancel': 'handler changed',
  })

  const handlers = 'package shop\n\nfunc (a *App) List(c *gin.Context) {\n\tfind()\n}\n\nfunc find() {\n}\n'
  const routes = '\tr.GET("/orders", may(a.List, "orders"))\n\tr.POST("/orders", may(a.Place, "orders"))\n'
  expect(
    entriesOf(
      {
        'go.mod': 'module shop\n',
        'routes.go': `package shop\n\nimport "github.com/gin-gonic/gin"\n\nfunc routes(r *gin.Engine, a *App) {\n${routes}}\n`,
        'handlers.go': handlers,
      },
      { 'handlers.go': handlers.replace('func find() {\n', 'func find() {\n\tlog()\n') },
    ),
  ).toEqual({ 'GET /orders': 'behaviour changed via find()' })
})

test("doesn't report the routes of a program as new if renaming a file changes the order of its files", () => {
  const server = (prefix: string, more = '') => `package shop

import "net/http"

func ${prefix}() {
	server := &Server{mux: http.NewServeMux(), prefix: "/${prefix}"}
	server.mux.HandleFunc("/${prefix}", list)
}
${more}`
  const methods = `
type Server struct {
	mux    *http.ServeMux
	prefix string
}

func (s *Server) Routes() {
	s.mux.HandleFunc(s.prefix+"/orders", list)
}
`
  const repo = scratchRepo({ 'go.mod': 'module shop\n', 'a.go': server('first', methods), 'b.go': server('second') })
  runGit(repo, 'mv', 'a.go', 'c.go')
  expect(analyze(repo, { atlas: null }).entries).toEqual([])
})
