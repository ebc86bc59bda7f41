import { expect, test } from 'vitest'
import type { EntryPoint } from '../../../common/records/findings.ts'
import { asksElsewhere, clientOf, mostSpecific, namesListed, namingLines, routersIn, uiUses } from './entry-uses.ts'

const entry = (api: EntryPoint['api'], root: string, field: string): EntryPoint => ({
  key: `${root} ${field}`,
  ...(api && { api }),
  root,
  field,
  file: 'a.ts',
  line: 1,
  change: 'added',
})
const show = entry('http', 'GET', '/orders/:id')
const [exported, exports] = [entry('http', 'GET', '/orders/export'), entry('http', 'POST', '/orders/export')]

test.each([
  [`fetch(\`/api/orders/\${id}\`)`, show, true],
  ["import { orders } from './orders/list'", show, false],
  ["fetch('/customers')", entry('http', 'GET', '/:id'), false],
  ["fetch('/api/shops/orders')", entry('http', 'GET', '/orders'), false],
  ["fetch('/files/shops/1/orders')", entry('http', 'GET', '/shops/:id/orders'), false],
  [`fetch(\`\${HOST}/api/v1/orders\`)`, entry('http', 'GET', '/orders'), true],
  ["api.get('/orders')", entry('http', 'GET', '/api/v1/orders'), true],
  ["form.get('orders')", entry('http', 'GET', '/api/orders'), false],
  ["fetch('/api/orders/')", entry('http', 'GET', '/api/orders'), true],
  ["show(`\nawait fetch('/api/orders', {})\n`)", entry('http', 'GET', '/api/orders'), false],
  ['html`\n<a href="/api/orders">\n`', entry('http', 'GET', '/api/orders'), true],
  ['trpc.orders.place.useMutation()', entry('rpc', 'Mutation', 'place'), true],
  ['place()', entry('rpc', 'Mutation', 'place'), false],
  ['<form action={place}>', entry('action', 'Action', 'place'), true],
  ['replaced', entry('action', 'Action', 'place'), false],
  ['const Q = gql`{ cart }`', entry(undefined, 'Query', 'cart'), true],
  ['const cart = 1', entry(undefined, 'Query', 'cart'), false],
  ['const Q = gql`{ car }`', entry(undefined, 'Query', 'car'), false],
  ['gql`query Stock($id: ID) { first: items(id: $id) { cart } }`', entry(undefined, 'Query', 'items'), true],
  ['gql`query Stock($id: ID) { first: items(id: $id) { cart } }`', entry(undefined, 'Query', 'cart'), false],
  ['const { data } = useQuery(CART)\nshow(data.cart)', entry(undefined, 'Query', 'cart'), true],
  ["useQuery(ITEMS)\nshow('Your cart')", entry(undefined, 'Query', 'cart'), false],
  ['useMutation(PLACE)\nplaceOrder()', entry(undefined, 'Mutation', 'placeOrder'), true],
  ['useMutation(PLACE)\nplace({ placeOrder: true })', entry(undefined, 'Mutation', 'placeOrder'), false],
  ['sendReceipt()', entry('job', 'Job', 'sendReceipt'), false],
])('%s uses %j: %s', (text, used, uses) => {
  expect(uiUses(clientOf(text), used)).toBe(uses)
})

test.each([
  ["get('/api/orders/export')", [exported, exports]],
  [`get('/api/orders/export'); get(\`/api/orders/\${id}\`)`, [show, exported, exports]],
])('keeps only the best matching routes for %s', (text, meant) => {
  expect(mostSpecific([show, exported, exports], text)).toEqual(meant)
})

test.each<[string, EntryPoint, boolean]>([
  [`api.get(\`/orders/\${id}\`)`, show, false],
  [`api.delete(\`/orders/\${id}\`)`, show, true],
  ["api.get('/orders/mine')", show, true],
  [`api.get(\`/shops/\${shop}/orders/mine\`)`, entry('http', 'GET', '/shops/:shop/orders/:id'), true],
  ["router.push('/orders/export')", exported, true],
  [`const callbackURL = \`\${host}/orders/export\``, exported, true],
  ["load('/orders/export', { redirect: 'follow' })", exported, false],
  ["if (url.startsWith('/orders/export'))", exported, true],
  [`$('a[href*="/orders/export"]')`, exported, true],
  ["fetch('/orders/export', { method: 'POST' })", exported, true],
  ["fetch('/orders/export')", exports, true],
  ["useSWR('/orders/export', fetcher)", exports, true],
  ['<a href="/orders/export">', exports, true],
  ['<Link to="/orders/export">', exports, true],
  ["{ label: 'Export', href: '/orders/export' },", exports, true],
  ["window.location.assign('/orders/export')", exports, true],
  ["goto(resolve('/orders/export'))", exports, true],
  ["return '/orders/export'", exports, true],
  ["return '/orders/export'", exported, false],
  ['<Route path="/orders/export" element={list} />', exported, true],
  ["apiGet('/orders/export')", exports, true],
  ['<form action="/orders/export" method="post">', exported, true],
  ["// '/orders/export' gives a file", exported, true],
  ["'/orders/export',\n'/orders',", exported, true],
  ['api.carts.place.useMutation()', entry('rpc', 'Mutation', 'place'), true],
  ['api.orders.place.useMutation()', entry('rpc', 'Mutation', 'place'), false],
])("%s doesn't refer to %j: %j", (line, entry, isOther) => {
  expect(asksElsewhere(line.split('\n'), 1, entry, ['orders'])).toBe(isOther)
})

test('finds the names under which a router is mounted', () => {
  expect(routersIn('export const orderRouter = t.router({ place })')).toEqual(['orderRouter'])
  const root =
    "import { orderRouter } from './orders'\nexport const appRouter = t.router({ orders: orderRouter, carts })"
  expect(namesListed(root)).toEqual([
    ['orders', 'orderRouter'],
    ['carts', 'carts'],
  ])
  const lazily = "router({ orders: lazy(() => import('./orders').then((all) => all.orderRouter)), carts })"
  expect(namesListed(lazily)[0]).toEqual(['orders', 'orderRouter'])
})

test('returns the first lines that refer to an entry point', () => {
  const text = ["import '/orders/1'", ...Array(14).fill("get('/api/orders/1')")].join('\n')
  expect(namingLines(clientOf(text), show)).toEqual([2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13])
})
