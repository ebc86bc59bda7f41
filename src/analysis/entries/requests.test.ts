import { expect, test } from 'vitest'
import { isMethodOf, requestsIn, sentTo } from './requests.ts'

const requests = (text: string) => requestsIn(text).map(({ method = '?', address }) => `${method} ${address}`)

test.each([
  ["api.get('/orders')", ['GET /orders']],
  [`http.delete<void>(\`\${API_URL}/orders/\${id}\`)`, ['DELETE {}/orders/{}']],
  ["client.POST('/orders/{id}/refund', { params })", ['POST /orders/{id}/refund']],
  [
    "const list = (): Promise<Order[]> => {\n  return api.get<Map<string, { id: string }>>('/orders')\n}",
    ['GET /orders'],
  ],
  ["fetch('/orders', { headers })", ['GET /orders']],
  ["fetch('/orders', options)", ['? /orders']],
  ["request('/orders')", ['GET /orders']],
  [
    "async function load(path) {\n  const answer = await fetch(BASE + path, { method: 'PATCH' })\n}\nload('/orders')",
    ['PATCH /orders'],
  ],
  ["axios({ url: '/orders', data })", ['? /orders']],
  ["apiFetch('/orders/' + id, { method: 'put' })", ['PUT /orders/{}']],
  ["request({ url: '/orders', method: 'POST' })", ['POST /orders']],
  ["__request(OpenAPI, { method: 'GET', url: '/orders/{id}', path: { id } })", ['GET /orders/{id}']],
  [`const PATHS = { one: (id: string) => \`/orders/\${id}\` }\napi.get(PATHS.one(id))`, ['GET /orders/{}']],
  ["let url = '/orders'\nurl = url.replace('x', y)\napi.get(encodeURI(url))", ['GET /orders']],
  [
    "function drop() {\n  const method = 'DELETE'\n  fetch('/orders', { method })\n}\nconst send = async (method) => {\n  await fetch('/all', { method })\n}",
    ['DELETE /orders', '? /all'],
  ],
  ["$.ajax({ url: '/orders', type: 'POST' })", ['POST /orders']],
  ["xhr.open('PUT', '/orders/1')", ['PUT /orders/1']],
  ["query('/orders', 'DELETE', {})", ['DELETE /orders']],
  ['api.get(ROUTES.orders)', ['GET |ROUTES.orders|']],
  ["registry.registerPath({ method: 'post', path: '/orders', responses: { 200: order } })", []],
  ["headers.get('content-type')", []],
  ['orders.get(id)', []],
])('finds the requests in %s', (text, found) => {
  expect(requests(text)).toEqual(found)
})

test.each([
  ['GET /orders', '/api/v1/orders', true],
  ['GET {}/api/orders/{}', '/orders/:id', true],
  ['GET /orders', '/orders/:id?', true],
  ['GET http://localhost:3000/orders?all=1', '/orders', true],
  ['GET https://api.bank.com/orders', '/orders', false],
  ['GET /orders/export', '/orders/:id', false],
  ['GET /shops/orders', '/orders', false],
  ['GET /api/v1/orders', '/api/orders', false],
  ['GET /v1/orders', '/api/v1/orders', true],
  ['GET /files/a/b', '/files/*', true],
  ['GET /imports/csv/start', '/imports/*/start', true],
  ['GET /imports/csv', '/imports/*/start', false],
  ['GET /{}', '/:id', false],
])('%s is sent to %s: %s', (request, path, isSent) => {
  const [method, address = ''] = request.split(' ')
  expect(sentTo(path)({ method, address, line: 1 })).toBe(isSent)
})

test('accepts requests with unknown methods, and routes for several methods', () => {
  const request = { method: 'PUT', address: '/orders', line: 1 }
  expect(['PUT', 'GET/PUT', 'ALL', 'GET'].filter((root) => isMethodOf(request, root))).toEqual([
    'PUT',
    'GET/PUT',
    'ALL',
  ])
  expect(isMethodOf({ address: '/orders', line: 1 }, 'GET')).toBe(true)
})
