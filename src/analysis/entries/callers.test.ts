import { expect, test } from 'vitest'
import { scratchHome, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { analyze } from '../analyze.ts'

scratchHome()

const screen = (name: string, route = '/api/orders') =>
  `export function ${name}() {\n  return <a onClick={() => fetch(\`${route}/\${id}\`)} />\n}\n`

test("doesn't take the routes of another server for calls", () => {
  const server = (path: string, answer: string) =>
    `const app = express()\napp.post(\n  '${path}',\n  (_, res) => res.send('${answer}'))\n`
  const files = (answer: string) => ({
    'shop/app.js': server('/api/orders/open', answer),
    'stock/app.js': server('/orders/open', answer),
  })
  const repo = scratchRepo(files('a'))
  writeFiles(repo, files('b'))
  const { edges } = analyze(repo, { atlas: null })
  expect(edges.map(({ from, to }) => `${from} > ${to}`).sort()).toEqual([
    'op:POST /api/orders/open > file:shop/app.js',
    'op:POST /orders/open > file:stock/app.js',
  ])
})

test("doesn't link a route to requests that a file of its own handles", () => {
  const server = (answer: string) => ({ 'stock/app.js': `router.get('/health', (_, res) => res.send('${answer}'))\n` })
  const repo = scratchRepo({
    ...server('a'),
    'pages/status.tsx': "export const Status = () => <a onClick={() => fetch('/api/health')} />\n",
  })
  writeFiles(repo, server('b'))
  const callers = () =>
    analyze(repo, { atlas: null }).edges.flatMap(({ from, to }) => (to === 'op:GET /health' ? from : []))
  expect(callers()).toEqual(['file:pages/status.tsx'])
  writeFiles(repo, { 'pages/api/health.ts': 'export default function handler(req, res) {\n  res.end()\n}\n' })
  expect(callers()).toEqual([])
})

test("doesn't take links, settings and descriptions of a route for calls", () => {
  const files = (limit: number) => ({
    'routes.go': `package shop\n\nimport "github.com/gin-gonic/gin"\n\nfunc routes(r *gin.Engine) {\n\tr.GET("/api/orders", func(c *gin.Context) {\n\t\tfind(${limit})\n\t})\n}\n`,
    'settings.go': `package shop\n\nfunc settings(root string) Settings {\n\treturn Settings{Orders: root + "/api/orders", Limit: ${limit}}\n}\n`,
    'sync.go': `package shop\n\nfunc sync(root string) {\n\turl := root + "/api/orders"\n\thttp.Get(url)\n\twait(${limit})\n}\n`,
    'web/index.js': `const index = [${limit}, "/api/orders"]\n`,
  })
  const repo = scratchRepo(files(10))
  writeFiles(repo, files(20))
  const { edges } = analyze(repo, { atlas: null })
  expect(edges.flatMap(({ from, to }) => (to === 'op:GET /api/orders' ? from : []))).toEqual(['file:sync.go'])
})

test("doesn't link a catch-all route to requests for its neighbors, or a route to requests for longer paths", () => {
  const route = (limit: number) => `export default function handler(req, res) {\n  res.json(find(${limit}))\n}\n`
  const files = (limit: number) => ({
    'pages/api/auth/[...all].ts': route(limit),
    'pages/api/orders/[id].ts': route(limit),
  })
  const repo = scratchRepo({
    ...files(10),
    'pages/api/auth/reset.ts': route(10),
    'pages/reset.tsx': "export const Reset = () => <a onClick={() => fetch('/api/auth/reset')} />\n",
    'pages/login.tsx': "export const Login = () => <a onClick={() => fetch('/api/auth/login')} />\n",
    'pages/items.tsx': `export const Items = () => <a onClick={() => fetch(\`/api/orders/\${order?.id}/items\`)} />\n`,
  })
  writeFiles(repo, files(20))
  const { edges } = analyze(repo, { atlas: null })
  expect(
    edges.flatMap(({ from, to }) => (from.startsWith('file:') && to.startsWith('op:') ? [[from, to]] : [])),
  ).toEqual([['file:pages/login.tsx', 'op:ALL /api/auth/*']])
})

test('links a changed route to its changed and unchanged callers', () => {
  const more = Object.fromEntries(['A', 'B', 'C', 'D'].map((name) => [`web/${name}.tsx`, screen(name)]))
  const repo = scratchRepo({
    ...more,
    'web/Other.tsx': screen('Other', '/api/customers'),
    'web/Cart.tsx': 'export const Cart = 1\n',
    'src/sync.ts': 'export const sync = 1\n',
    'src/clean.ts': 'export const clean = 1\n',
    'src/routes.ts': "router.get('/orders/:id', show)\nrouter.delete('/orders/:id/lines', clear)\n",
  })
  writeFiles(repo, {
    'web/Cart.tsx': screen('Cart'),
    'src/sync.ts':
      "export const sync = () => {\n  axios.get(BASE + '/orders/1')\n  fetch('https://pay.example.com/sync')\n}\n",
    'src/clean.ts': "export const clean = () => axios.delete(BASE + '/orders/1/lines')\n",
    'src/routes.ts': "router.get('/orders/:id', check, show)\nrouter.delete('/orders/:id/lines', clear)\n",
  })
  const { nodes, edges, ops } = analyze(repo, { atlas: null })
  const callers = edges.flatMap(({ from, to, label, at }) => (to === 'op:GET /orders/:id' ? [[from, label, at]] : []))
  expect(callers).toEqual([
    ['file:src/sync.ts', 'get', [2]],
    ['file:web/Cart.tsx', 'get', undefined],
    ['file:web/A.tsx', 'get', [2]],
    ['file:web/B.tsx', 'get', [2]],
    ['file:web/C.tsx', 'get', [2]],
  ])
  expect(nodes.find(({ id }) => id === 'file:web/A.tsx')).toMatchObject({ status: 'context', col: 0, ui: 'component' })
  expect(edges).toContainEqual(expect.objectContaining({ from: 'op:GET /orders/:id', to: 'file:src/routes.ts' }))
  // A request to one of the application's own routes isn't an external effect.
  expect(ops.filter(({ kind }) => kind === 'external').map(({ target }) => target)).toEqual(['http:pay.example.com'])
})

test("doesn't take a request to the application's own route for an external effect if its address is on another line", () => {
  const routes = (limit: number) => ({ 'src/routes.js': `router.post('/api/orders', (req) => place(req, ${limit}))\n` })
  const repo = scratchRepo({ ...routes(1), 'public/api.js': 'export const api = {}\n' })
  const call = (url: string) => `axios({\n      method: 'POST',\n      url: '${url}'\n    })`
  writeFiles(repo, {
    ...routes(2),
    'public/api.js': `export const api = {\n  order() {\n    return ${call('/api/orders')}\n  },\n  pay() {\n    return ${call('https://pay.example.com')}\n  }\n}\n`,
  })
  expect(analyze(repo, { atlas: null }).ops.map(({ fn }) => fn)).toEqual(['pay'])
})

test("doesn't take a value for a call of the function with its name", () => {
  const route = (limit: number) => ({ 'src/routes.js': `router.put('/api/install', (req) => start(req, ${limit}))\n` })
  const repo = scratchRepo({
    ...route(1),
    'public/install.js':
      "window.Install = {\n  methods: {\n    setPassword() {\n      api.request('PUT', '/api/install')\n    }\n  }\n}\n",
    'pages/install.vue': '<template><a @click="setPassword()" /></template>\n',
    'pages/users.vue': '<template><input v-model="user.setPassword" /></template>\n',
  })
  writeFiles(repo, route(2))
  const { edges } = analyze(repo, { atlas: null })
  expect(edges.flatMap(({ from, to }) => (to === 'op:PUT /api/install' ? from : []))).toEqual([
    'file:public/install.js',
    'file:pages/install.vue',
  ])
})

test('links a route to the screens that use its mutation, not to all that call the hook around it', () => {
  const route = (limit: number) => ({ 'src/routes.js': `router.post('/api/login', (req) => login(req, ${limit}))\n` })
  const screen = (member: string) =>
    `import { useAuth } from './useAuth'\nexport function Screen() {\n  const { ${member} } = useAuth()\n  return <a onClick={${member}} />\n}\n`
  const repo = scratchRepo({
    ...route(1),
    'web/useAuth.ts': `export const useAuth = () => {
  const login = async (data) => {
    await fetch('/api/login', { method: 'POST', body: data })
  }
  const signIn = useMutation({
    mutationFn: login,
  })
  const { mutate: renew } = useMutation({
    mutationFn: (data) => fetch('/api/login', { method: 'POST', body: data }),
  })
  return { signIn, renew, user }
}
`,
    'web/Login.tsx': screen('signIn'),
    'web/Renew.tsx': screen('renew'),
    'web/Profile.tsx': screen('user'),
  })
  writeFiles(repo, route(2))
  const { edges } = analyze(repo, { atlas: null })
  expect(edges.flatMap(({ from, to }) => (to === 'op:POST /api/login' ? from : [])).sort()).toEqual([
    'file:web/Login.tsx',
    'file:web/Renew.tsx',
    'file:web/useAuth.ts',
  ])
})
