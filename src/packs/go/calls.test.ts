import { describe, expect, test } from 'vitest'
import { callsIn, callsWithin, definitionOf } from './calls.ts'
import { importedPackage, indexPackages, withGone } from './packages.ts'

const type = (name: string, ...methods: string[]) =>
  `type ${name} struct{}\n${methods.map((method) => `func (x *${name}) ${method}() {}\n`).join('')}`

const HANDLER = `package api

import (
	"database/sql"
	"net/http"
	"example.com/shop/internal/orders"
	"example.com/shop/tools/gen"
)

type Handler struct {
	orders orders.Repository
	db     *sql.DB
}

func (h *Handler) Show(r *http.Request, svc *orders.Service) {}
`

const FILES: Record<string, string> = {
  'go.mod': 'module example.com/shop\n',
  'tools/go.mod': 'module example.com/shop/tools\n',
  'tools/gen/gen.go': 'func Run() {}\n',
  'worker/go.mod': 'module example.com/worker\n',
  'worker/queue.go': type('Queue', 'Enqueue'),
  'main.go': 'func main() {}\n',
  'internal/api/handler.go': HANDLER,
  'internal/api/list.go': 'func listOrders() {}\n',
  'internal/orders/service_test.go': type('Service', 'Reset2'),
  'internal/orders/service.go': `func NewService() {}\n${type('Service', 'Place', 'Refund')}`,
  'internal/orders/pg.go': type('PgRepository', 'Store2', 'Create'),
  'internal/billing/service.go': type('Service', 'Place', 'Create', 'Archive'),
  'internal/billing/mocks/service.go': type('Mock', 'Mocked'),
  'internal/billing/doubles.go': type('FakeService', 'Mocked'),
  'internal/billing/billingtest/service.go': type('Service', 'Faked'),
  'internal/a/a.go': type('A', 'Archive', 'Spread', 'ModTime'),
  'internal/b/b.go': type('B', 'Archive', 'Spread') + type('C', 'Spread') + type('D', 'Spread'),
}
const files = new Set(Object.keys(FILES))
const index = indexPackages(files, (path) => FILES[path] ?? '')
const found = (piece: string, of = index) =>
  callsIn(of, 'internal/api/handler.go', HANDLER, piece).map(({ file, fn }) => `${file} ${fn}`)

test.each([
  ['example.com/shop/tools/gen', 'tools/gen/gen.go'],
  ['example.com/shop/internal/orders', 'internal/orders/pg.go'],
  ['example.com/shop', 'main.go'],
  ['example.com/shopping', undefined],
])('resolves the import %s to %s', (path, file) => expect(importedPackage(index, path)?.files[0]).toBe(file))

test('resolves imports in old projects without a go.mod', () => {
  const old = indexPackages(new Set(['orders/orders.go']), () => '')
  expect(importedPackage(old, 'github.com/example/shop/orders')?.files).toEqual(['orders/orders.go'])
  expect(importedPackage(old, 'log/orders')).toBeUndefined()
})

describe('finds in a piece of code', () => {
  test.each([
    ['a name of another package', 'gen.Run()', ['tools/gen/gen.go Run']],
    [
      'a method of the type after which a copied field is named',
      'x := h.all.Services\n\tx.Archive()',
      ['internal/billing/service.go Service.Archive'],
    ],
    ['a name of its own package', 'go listOrders()', ['internal/api/list.go listOrders']],
    ['no function in a chain over several lines', 'log.With(a).\n\t\tlistOrders(err)', []],
    ['nothing in the name of a method', 'func (h *Handler) listOrders() {}', []],
    [
      'a method of a type made by its constructor',
      'svc, err := orders.NewService(db)\nsvc.Place(ctx)',
      ['internal/orders/service.go NewService', 'internal/orders/service.go Service.Place'],
    ],
    [
      'a method of a type that implements an interface',
      'h.orders.Store2(o)',
      ['internal/orders/pg.go PgRepository.Store2'],
    ],
    [
      'a common method, but only of a nearby type that its receiver is named after',
      'repo.Create(o); x.Create(o); service.Create(o)',
      ['internal/orders/pg.go PgRepository.Create'],
    ],
    [
      'a common method of what a package creates',
      'x := orders.New(db)\nx.Create(o)',
      ['internal/orders/pg.go PgRepository.Create'],
    ],
    ['no methods of foreign types', 'h.db.Create(o); r.Header.Archive(); http.Default.Create(o)', []],
    [
      'a rare method in any package',
      'x.Archive()',
      ['internal/a/a.go A.Archive', 'internal/b/b.go B.Archive', 'internal/billing/service.go Service.Archive'],
    ],
    ['no rare method of what a foreign object returns', 'x, err := h.db.Open()\nx.Archive()', []],
    [
      'a method of the type that its receiver is named after',
      'all.services.Archive()',
      ['internal/billing/service.go Service.Archive'],
    ],
    ['no method that too many types have', 'x.Spread()', []],
    ['no method that the standard library has', 'file.ModTime(); var err A\nerr.Archive()', []],
    ['no method of a module that its own one lacks', 'x.Enqueue()', []],
    ['nothing that only mocks and tests declare', 'x.Mocked(); x.Reset2(); x.Faked()', []],
    ['no similar type in other packages than that of a constructor', 'x := gen.NewService()\nx.Create()', []],
    ['nothing in the preparation of a mock', 'store.EXPECT().Refund()', []],
  ])('%s', (_, piece, reached) => {
    expect(found(piece)).toEqual(reached)
  })
})

test('distinguishes methods with the same name', () => {
  const [orders, carts] = [type('Orders', 'Place', 'Check'), type('Carts', 'Place', 'Check')]
  const text = `package shop\n${orders}${carts}type App struct{}\nfunc (a *App) Place() {}\n`
  const own = indexPackages(new Set(['shop.go']), () => text)
  const within = (piece: string) => callsWithin(own, 'shop.go', text, piece)
  expect(within('func (c *Carts) () { c.Check() }')).toEqual(['Carts', 'Carts.Check'])
  // An unknown field may have any type with this method, except the type that contains the field.
  expect(within('func (a *App) () { a.next.Place() }')).toEqual(['App', 'Orders.Place', 'Carts.Place'])
})

test('knows the types of embedded fields, generic calls and assertions', () => {
  const text = `package shop\n${type('OrderService', 'Get')}${type('CartService', 'Get')}
import "example.com/other/gen"
type App struct {
	*OrderService
}
type Other struct{ gen.CartService }
`
  const own = indexPackages(new Set(['go.mod', 'shop.go']), (path) => (path === 'go.mod' ? 'module shop\n' : text))
  const within = (piece: string) => callsWithin(own, 'shop.go', text, piece)
  expect(within('func () { a.OrderService.Get() }')).toEqual(['OrderService.Get'])
  expect(within('func () { o.CartService.Get() }')).toEqual([])
  expect(within('func () { service := parse[*CartService](c)\nservice.Get() }')).toEqual([
    'CartService',
    'CartService.Get',
  ])
  expect(within('func () { s, ok := x.(*CartService)\ns.Get() }')).toEqual(['CartService', 'CartService.Get'])
  expect(within('var all []*CartService\nfunc () {\n\tfor _, s := range shop.all {\n\t\ts.Get() }')).toEqual([
    'CartService',
    'CartService.Get',
  ])
  // Both types could be meant.
  expect(within('func () { service.Get() }')).toEqual([])
})

test('knows the receiver of a method, and leaves out files for other operating systems', () => {
  const texts: Record<string, string> = {
    'go.mod': 'module shop\n',
    'api.go': 'func (h api) count() {}\n',
    'app.go': 'func (h app) count() {}\n',
    'routes.go': 'func (h app) routes() { h.count() }\n',
    'sync_linux.go': 'func (s *syncer) flush() {}\n',
    'sync_windows.go': 'func (c *cache) flush() {}\n',
  }
  const own = indexPackages(new Set(Object.keys(texts)), (path) => texts[path] ?? '')
  expect(definitionOf(own, 'routes.go', texts['routes.go'] ?? '', 'h.count')).toEqual({
    file: 'app.go',
    fn: 'app.count',
  })
  expect(callsIn(own, 'sync_linux.go', texts['sync_linux.go'] ?? '', 'x.flush()')).toEqual([])
  expect(callsIn(own, 'main.go', '', 'x.flush()')).toHaveLength(2)
})

test('finds names of the file itself and of merged packages before those of its own package', () => {
  const texts: Record<string, string> = {
    'go.mod': 'module shop\n',
    'a.go': 'func Connect() {}\nfunc Close() {}\n',
    'b.go': 'import . "shop/common"\nfunc Connect() {}\n',
    'common/c.go': 'func Open() {}\n',
  }
  const own = withGone(
    indexPackages(new Set(Object.keys(texts)), (path) => texts[path] ?? ''),
    new Map([['a.go', new Set(['Open'])]]),
  )
  const refs = callsIn(own, 'b.go', texts['b.go'] ?? '', 'Connect(); Open(); Close()')
  expect(refs.map(({ file, fn }) => `${file} ${fn}`)).toEqual(['common/c.go Open', 'a.go Close'])
})

test('follows a call on an interface to the types that have all its methods', () => {
  const text = `package shop
type Queue interface {
	Push(o Order)
	Pull() Order
}
${type('memory', 'Push', 'Pull')}${type('Server', 'Push')}`
  const own = indexPackages(new Set(['shop.go']), () => text)
  expect(callsWithin(own, 'shop.go', text, 'func (q Queue, x int) { q.Push() }')).toEqual(['Queue', 'memory.Push'])

  const named = text + type('queue', 'Push', 'Pull')
  const ofName = indexPackages(new Set(['shop.go']), () => named)
  expect(callsWithin(ofName, 'shop.go', named, 'func (q Queue, x int) { q.Push() }')).toEqual(['Queue', 'queue.Push'])

  const like = text + type('PgQueue', 'Push', 'Pull')
  const likeName = indexPackages(new Set(['shop.go']), () => like)
  expect(callsWithin(likeName, 'shop.go', like, 'func (q Queue, x int) { q.Push() }')).toEqual([
    'Queue',
    'PgQueue.Push',
  ])
})

test('prefers the type that is named most like the receiver', () => {
  const text = `package shop\n${type('SiteStore', 'Find')}${type('SiteHealthStore', 'Find')}`
  const own = indexPackages(new Set(['shop.go']), () => text)
  const within = (piece: string) => callsWithin(own, 'shop.go', text, piece)
  expect(within('func () { query.Site.Find() }')).toEqual(['SiteStore.Find'])
  expect(within('func () { siteCache.Find() }')).toEqual([])
})

test('prefers the package that is named like the receiver, and ignores methods of an embedded foreign type', () => {
  const shown = `package main
import "example.com/web"
type Page struct {
	web.Page
}
`
  const others = {
    'go.mod': 'module shop\n',
    'a/team/a.go': type('Manager', 'ListAll'),
    'a/hook/a.go': type('Manager', 'ListAll'),
  }
  const texts: Record<string, string> = { ...others, 'main.go': shown, 'web/page.go': type('BasePage', 'Render') }
  const own = indexPackages(new Set(Object.keys(texts)), (path) => texts[path] ?? '')
  const called = (piece: string) => callsIn(own, 'main.go', shown, piece).map(({ file }) => file)
  expect(called('func () { app.team.ListAll() }')).toEqual(['a/team/a.go'])
  expect(called('func (p Page) Show() { p.Render() }')).toEqual([])
  expect(called('func (p Page) Show() { p.With(db).Next().Render() }')).toEqual([])
})

test("doesn't take the name of a field for a type", () => {
  const text = `package shop\n${type('Service')}${type('Open')}`
  const own = indexPackages(new Set(['shop.go']), () => text)
  const within = (piece: string) => callsWithin(own, 'shop.go', text, piece)
  expect(within('type Request struct {\n\tService string\n}')).toEqual([])
  expect(within('func () { send(Request{Service: "orders"}) }')).toEqual([])
  expect(within('var names = map[State]string{Open: "open"}')).toEqual(['Open'])
  expect(within('type App struct {\n\tmain Service\n}')).toEqual(['Service'])
})

test('resolves removed names to their former files, unless their package still has them', () => {
  const gone = new Map([
    ['internal/orders/old.go', new Set(['Charge', 'Service.Place', 'Service.Cancel'])],
    ['tools/gone/gone.go', new Set(['Away'])],
  ])
  const before = withGone(index, gone)
  const piece = 'orders.Charge()\nvar s orders.Service\ns.Place()\ns.Cancel()'
  expect(found(piece, before)).toEqual([
    'internal/orders/old.go Charge',
    'internal/orders/service.go Service',
    'internal/orders/service.go Service.Place',
    'internal/orders/old.go Service.Cancel',
  ])
  expect(importedPackage(before, 'example.com/shop/tools/gone')?.decls.get('Away')).toBe('tools/gone/gone.go')
  expect(found('orders.Charge()')).toEqual([])
  expect(found('x.Cancel()', before)).toEqual([])
  // The method has moved with its type, and this is a variable.
  const moved = withGone(index, new Map([['internal/orders/old.go', new Set(['Service.Archive'])]]))
  expect(found('var s orders.Service\ns.Archive()', moved)).not.toContain('internal/orders/old.go Service.Archive')
  expect(found('listOrders, err := all()\nuse(listOrders)')).toEqual([])
})

test.each([
  ['listOrders', 'internal/api/list.go', 'listOrders'],
  ['orders.Refund', 'internal/orders/service.go', 'Service.Refund'],
  ['gen.Run', 'tools/gen/gen.go', 'Run'],
  ['api.Show', 'internal/api/handler.go', 'Handler.Show'],
  ['svc.Place', 'internal/orders/service.go', 'Service.Place'],
  ['orders.New.Create', 'internal/orders/pg.go', 'PgRepository.Create'],
  ['sql.Open', undefined, undefined],
])('finds the definition of the handler %s in %s', (handler, file, fn) => {
  const definition = definitionOf(index, 'internal/api/handler.go', HANDLER, handler)
  expect(definition).toEqual(file && { file, fn })
})

test('finds the type of a variable by the function around it', () => {
  const text = `package api
import (
	"example.com/shop/internal/billing"
	"example.com/shop/internal/orders"
)
func billingRoutes(r *mux.Router, s *billing.Service) {
	r.Handle("/place", s.Place())
}
func orderRoutes(r *mux.Router, s *orders.Service) {
	r.Handle("/all", s.Place())
}
`
  const orders = { file: 'internal/orders/service.go', fn: 'Service.Place' }
  expect(definitionOf(index, 'internal/api/routes.go', text, 's.Place', 10)).toEqual(orders)
  expect(callsIn(index, 'internal/api/routes.go', text, '\tr.Handle("/all", s.Place())')).toEqual([orders])
})

test("doesn't take a parameter or variable for a function or type of the package", () => {
  const texts: Record<string, string> = {
    'a.go': 'package shop\ntype folder struct{}\nfunc label() {}\n',
    'b.go':
      'package shop\nfunc Show(folder, other string) {\n\tlabel := folder\n\tuse(label)\n}\nfunc Next() {\n\tlabel()\n}\n',
  }
  const own = indexPackages(new Set(Object.keys(texts)), (path) => texts[path] ?? '')
  expect(callsIn(own, 'b.go', texts['b.go']!, texts['b.go']!)).toEqual([{ file: 'a.go', fn: 'label' }])
})

test('finds the hand-written method behind a generated server', () => {
  const text = `// Code generated by oapi-codegen. DO NOT EDIT.\n${HANDLER}`
  const definition = (handler: string) => definitionOf(index, 'internal/api/api.gen.go', text, handler)
  expect(definition('wrapper.Refund')).toEqual({ file: 'internal/orders/service.go', fn: 'Service.Refund' })
  // A function of another package has no such method.
  expect(definition('sql.Refund')).toBeUndefined()
})
