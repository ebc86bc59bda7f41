import { expect, test } from 'vitest'
import { declaredRoutes, joinPath, pathFromSegments, requestsRoute } from './http.ts'

test('joins the parts of a path', () => {
  expect(joinPath('/api/', '/orders/$' + '{ orderId }')).toBe('/api/orders/:orderId')
  expect(joinPath('/files/$' + '{a.b}')).toBe('/files/*')
  expect(joinPath('/orders{/:id}/lines/:line{[0-9]+}')).toBe('/orders/:id?/lines/:line')
  expect(joinPath('/files/*path', 'by/:name(*)')).toBe('/files/*/by/*')
  expect(joinPath('', '')).toBe('/')
})

test('finds direct and chained routes of the given receivers', () => {
  const text = `
app.get('/orders', list)
// app.post('/old', x)
client.get('/elsewhere')
if (app.get('env') === 'test') app.get('/debug', show)
app.route('/orders/:id').get(show)
  .all(isUser)
  .delete(remove)
app.get(/^\\/files\\/(.*)$/, file)
app.get([/.*/, '/'], page)
`
  expect(
    declaredRoutes(text, () => /app|\w*router/i).map(
      ({ root, field, line, defLine = line }) => `${defLine} ${root} ${field}`,
    ),
  ).toEqual([
    '2 GET /orders',
    '5 GET /debug',
    '6 GET /orders/:id',
    '6 DELETE /orders/:id',
    '9 GET /files/*',
    '10 GET /*',
    '10 GET /',
  ])
})

test.each([
  [['(shop)', 'orders', '[id]', '[...rest]'], '/orders/:id/*'],
  [['blog', '_layout', '$slug', 'index'], '/blog/:slug'],
  [['[[lang]]', '[page=integer]', '$'], '/:lang/:page/*'],
  [['@modal', 'route'], '/'],
])('converts the file segments %j to a route', (segments, path) => expect(pathFromSegments(segments)).toBe(path))

test('recognizes a request for a route', () => {
  const code = 'fetch(`/api/orders/$' + '{id}`)'
  expect(requestsRoute(code, '/api/orders/:id')).toBe(true)
  expect(requestsRoute(code, '/api/orders')).toBe(false)
  expect(requestsRoute("get('/api/a.b?x=1')", '/api/a.b')).toBe(true)
  expect(requestsRoute(code, '/api/orders/:id?')).toBe(true)
  expect(requestsRoute("get('/orders/lines')", '/orders/:id?/lines')).toBe(true)
  expect(requestsRoute(code, '/*')).toBe(false)
  const asked = (text: string) =>
    ['/orders', '/orders/:id', '/orders/:id/lines'].filter((path) => requestsRoute(text, path))
  expect(asked("location = '/orders/' + order.id.toString()")).toEqual(['/orders/:id'])
  expect(asked("post('/orders/' + id + '/lines')")).toEqual([])
  expect(asked("get('/orders/', { page })")).toEqual(['/orders'])
  expect(asked("get('http://localhost:3000/orders')")).toEqual(['/orders'])
  expect(asked("get('https://api.bank.com/orders')")).toEqual([])
})
