import { expect, test } from 'vitest'
import { joinPath, pathFromSegments } from './http.ts'

test('joins the parts of a path', () => {
  expect(joinPath('/api/', '/orders/$' + '{ orderId }')).toBe('/api/orders/:orderId')
  expect(joinPath('/files/$' + '{a.b}')).toBe('/files/*')
  expect(joinPath('/orders{/:id}/lines/:line{[0-9]+}')).toBe('/orders/:id?/lines/:line')
  expect(joinPath('/files/*path', 'by/:name(*)')).toBe('/files/*/by/*')
  expect(joinPath('/shops{/}', '{:shop}', 'files{/{*path}}')).toBe('/shops/:shop?/files/*')
  expect(joinPath('', '')).toBe('/')
})

test.each([
  [['(shop)', 'orders', '[id]', '[...rest]'], '/orders/:id/*'],
  [['blog', '_layout', '$slug', 'index'], '/blog/:slug'],
  [['[[lang]]', '[page=integer]', '$'], '/:lang/:page/*'],
  [['@modal', 'route'], '/'],
  [['_lib', '%5F_health__'], '/__health__'],
])('converts the file segments %j to a route', (segments, path) => expect(pathFromSegments(segments)).toBe(path))
