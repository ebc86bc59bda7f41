import { expect, test } from 'vitest'
import { declaredRoutes } from './router-calls.ts'

test('finds direct and chained routes of the given receivers', () => {
  const text = `
app.get('/orders', list)
// app.post('/old', x)
client.get('/elsewhere')
if (app.get('env') === 'test') app.get('/debug', show)
app.put({ name: 'pay', path: '/orders', tags: {} }, pay)
app.route('/orders/:id').get(isUser, show)
  .all(isUser)
  .delete(remove)
app.get(/^\\/files\\/(.*)$/, file)
app.get([/.*/, '/'], page)
const { isUser } = require('./auth')
function add(path, handler) {
  app.route(path).get(handler).put(handler)
}
add('/carts', carts)
`
  expect(
    declaredRoutes(text, () => /app|\w*router/i).map(
      ({ root, field, line, defLine = line }) => `${defLine} ${root} ${field}`,
    ),
  ).toEqual([
    '2 GET /orders',
    '5 GET /debug',
    '6 PUT /orders',
    '7 GET /orders/:id',
    '7 DELETE /orders/:id',
    '10 GET /files/*',
    '11 GET /*',
    '11 GET /',
    '16 GET /carts',
    '16 PUT /carts',
  ])
})
