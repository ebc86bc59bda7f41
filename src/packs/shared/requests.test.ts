import { expect, test } from 'vitest'
import { requestsRoute } from './requests.ts'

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
