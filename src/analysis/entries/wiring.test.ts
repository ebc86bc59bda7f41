import { expect, test } from 'vitest'
import { isWiring } from './wiring.ts'

const isWiringLine = (path: string, text: string) =>
  isWiring({ path, hunks: [{ header: '', oldStart: 1, newStart: 1, lines: [{ t: '+', text, newNo: 1 }] }] })

test.each([
  ['a.go', ['api := r.Group("/api")', '\tr.Get("/x", h.X)', 'orders.Register(api)'], ['r.GET("/x", func(c Context) {']],
  ['a.go', ['r.Mount("/orders", orders.Routes())'], ['x := client.Get("/orders")', 'save(order)']],
  ['a.ts', ["app.use('/x', auth, orders)", "router.get('/x', list)"], ["const x = await api.get('/x')", 'save(order)']],
  ['a.py', ["app.include_router(orders.router, prefix='/x')", "    path('x/', views.list),"], ['x = order.total(3)']],
])('recognizes lines that only connect code in %s: %j', (path, wiring, others) => {
  expect(wiring.filter((line) => !isWiringLine(path, line))).toEqual([])
  expect(others.filter((line) => isWiringLine(path, line))).toEqual([])
})
