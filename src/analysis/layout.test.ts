import { expect, test } from 'vitest'
import { COLUMNS } from '../../common/map-columns.ts'
import type { MapNode } from '../../common/records/map.ts'
import type { Layer } from '../../common/records/profile.ts'
import { inStoryOrder, setColumns, tellApart } from './layout.ts'
import { addNode, Edges, fileId, fileLabel } from './reading/map.ts'
import type { Run } from './reading/run.ts'

const NO_ROUTES = { handlesRoute: () => false }

function mapOf(files: Record<string, Layer | 'context data'>, calls: readonly [string, string][] = []) {
  const workingFiles = new Set(['apps/shop/package.json', 'src/server/main.js'])
  const known: Run['known'] = (path, read) => read('{ "solid-js": "1", "vite": "6" }', path)
  const run = { nodes: new Map<string, MapNode>(), edges: new Edges(), workingFiles, known }
  for (const [path, kind] of Object.entries(files)) {
    const [layer = '', status] = kind.split(' ').reverse()
    const look = { type: 'file', layer, status: status === 'context' ? 'context' : 'modified' } as const
    addNode(run, { id: fileId(path), ...look, ...fileLabel(path), file: path })
  }
  for (const [from, to] of calls) run.edges.addEdge({ from: fileId(from), to: fileId(to), kind: 'call' })
  return run
}

test('places files by their layer, and helpers that only screens use with the screens', () => {
  const files = { ui: 'ui', plugin: 'other', format: 'other', route: 'entry', service: 'service', mail: 'service' }
  const run = mapOf(
    {
      ...files,
      types: 'other',
      data: 'data',
      reader: 'context data',
      'ui/http.ts': 'other',
      'ui/api.ts': 'service',
      'locales/de.json': 'other',
      'apps/shop/locales/pt-BR/texts.ts': 'other',
      'apps/shop/cart.ts': 'other',
      'internal/dto/order.go': 'other',
      'internal/schemas/service.go': 'other',
      'internal/configuration/schema/server.go': 'other',
      'shop/forms/scoring.py': 'other',
      'shop/api/serializers_/cart.py': 'other',
      'apps/shop/models/user.ts': 'data',
      'apps/shop/src/routes.ts': 'entry',
      'internal/api/models/stock.go': 'other',
      'src/client/menu.js': 'other',
      'ui/graphql/cart.graphql': 'schema',
      'packages/db/schema/stock.ts': 'other',
      'shop/templatetags/money.py': 'other',
      'src/client-side.js': 'other',
      'shop/fixtures/rates.json': 'other',
      'src/routes/openAPI.js': 'other',
      'packages/client/openapi/index.ts': 'other',
      'frontend/src/models/receipt.ts': 'data',
      'frontend/src/config/menus.ts': 'config',
      'frontend/vite.config.ts': 'config',
    },
    [
      ['plugin', 'format'],
      ['ui', 'plugin'],
      ['ui', 'types'],
      ['service', 'types'],
      ['service', 'mail'],
      ['service', 'route'],
      ['service', 'data'],
      ['reader', 'service'],
    ],
  )
  setColumns(run, NO_ROUTES)
  const columns = Object.fromEntries(Array.from(run.nodes.values(), ({ label, col }) => [label, COLUMNS[col]]))
  expect(columns).toEqual({
    ui: 'ui',
    plugin: 'ui',
    format: 'ui',
    route: 'handlers',
    service: 'services',
    mail: 'services',
    types: 'services',
    data: 'data',
    reader: 'data',
    'http.ts': 'ui',
    'api.ts': 'ui',
    'de.json': 'ui',
    'texts.ts': 'ui',
    'cart.ts': 'ui',
    'order.go': 'handlers',
    'service.go': 'services',
    'server.go': 'services',
    'scoring.py': 'services',
    'cart.py': 'handlers',
    'user.ts': 'ui',
    'routes.ts': 'ui',
    'stock.go': 'handlers',
    'menu.js': 'ui',
    'cart.graphql': 'ui',
    'stock.ts': 'data',
    'money.py': 'ui',
    'client-side.js': 'ui',
    'rates.json': 'data',
    'openAPI.js': 'handlers',
    'index.ts': 'ui',
    'receipt.ts': 'ui',
    'menus.ts': 'ui',
    'vite.config.ts': 'services',
  })
})

test('distinguishes files with the same name, and sorts the entry points among the nodes', () => {
  const { nodes } = mapOf({ 'src/orders/index.ts': 'other', 'src/billing/index.ts': 'other', 'index.ts': 'other' })
  tellApart(nodes.values())
  const labels = Array.from(nodes.values(), ({ label }) => label)
  expect(labels).toEqual(['orders/index.ts', 'billing/index.ts', 'index.ts'])

  const list = ['op:a', 'file:x', 'op:b', 'op:c'].map((id) => ({ id, type: id.startsWith('op') ? 'entry' : 'file' }))
  const ordered = inStoryOrder(list as MapNode[], ['c', 'a'])
  expect(ordered.map(({ id }) => id)).toEqual(['op:c', 'file:x', 'op:a', 'op:b'])
})

test('places a file that handles a route with the handlers', () => {
  const run = mapOf({ 'shop/orders.go': 'other' })
  setColumns(run, { handlesRoute: (path) => path === 'shop/orders.go' })
  expect(run.nodes.get(fileId('shop/orders.go'))).toMatchObject({ layer: 'entry', col: COLUMNS.indexOf('handlers') })
})

test('distinguishes a web client from an application with its own server', () => {
  const run = mapOf({ 'web/cart.ts': 'other' })
  const column = () => {
    setColumns(run, NO_ROUTES)
    return COLUMNS[run.nodes.get(fileId('web/cart.ts'))!.col]
  }
  expect(column()).toBe('ui')
  run.workingFiles = new Set(['web/package.json'])
  run.known = (path, read) => read('{ "next": "16", "pg": "8" }', path)
  expect(column()).toBe('services')
})

test('recognizes the scripts of a web client whose package also contains the server', () => {
  const client = ['assets/cart.ts', 'scripts/release.ts']
  const run = mapOf(Object.fromEntries(client.map((path) => [path, 'other' as const])))
  run.workingFiles = new Set(['package.json', 'assets/App.vue', 'server/main.go', ...client])
  setColumns(run, NO_ROUTES)
  expect(Array.from(run.nodes.values(), ({ col }) => COLUMNS[col])).toEqual(['ui', 'services'])
})
