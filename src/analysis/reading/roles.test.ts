import { expect, test } from 'vitest'
import { roleOf, uiKind } from './roles.ts'

const ROUTE = "router.get('/orders', list)\n"
const CLIENT = "import { Pool } from 'pg'\n"

test.each([
  ['docs/handlers/notes.md', '', 'docs'],
  ['src/routes/orders.test.ts', ROUTE, 'test'],
  ['src/services/orders.ts', ROUTE, 'entry'],
  ['src/services/orders.ts', CLIENT, 'service'],
  // Too much else lies in folders called api.
  ['src/api/client.ts', CLIENT, 'data'],
  ['src/api/client.ts', '', 'other'],
  ['src/api/models/order.ts', '', 'data'],
  ['src/lib/languages/de.json', '', 'other'],
  ['apps/worker/package.json', '', 'config'],
  ['src/util.ts', "import type { Pool } from 'pg'\n", 'other'],
])('%s is placed by its path and text', (path, text, layer) => {
  expect(roleOf(path, { own: [] }, text)).toBe(layer)
})

test("a repository's own layers come first", () => {
  expect(roleOf('db/README.md', { own: [{ layer: 'data', match: /^db\// }] }, '')).toBe('data')
})

test.each([
  ['src/hooks/useCart.tsx', 'hook'],
  ['src/components/user.tsx', 'component'],
  ['app/orders/page.tsx', 'page'],
  ['web/app/layout.tsx', 'page'],
  ['src/OrdersPage.tsx', 'page'],
  ['src/components/Button.tsx', 'component'],
])('%s is a %s', (path, kind) => {
  expect(uiKind(path)).toBe(kind)
})
