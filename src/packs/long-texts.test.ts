import { test } from 'vitest'
import type { LanguageId } from '../../common/records/profile.ts'
import { appliesTo, CONCERNS, ENTRIES, languageOf, MOUNTS, OPS, PROGRAMS, ROLES, SCHEMAS } from './registry.ts'

// Packs skip texts without their framework.
const STARTS: Record<LanguageId, string> = {
  typescript: `import { Worker } from 'bullmq'
import { initServer } from '@ts-rest/express'
const app = express()
app.get('/orders', list)
app.on(['GET'], '/sales', list)
app.setGlobalPrefix('api')
const api = new Hono()
const typed = fastify.withTypeProvider()
const contract = c.router({})
const routes: Routes = []
const order = createRoute({ method: 'get', path: '/order' })
const place = createServerFn()
router.resource('shops', ShopsController)
HttpApiGroup.make('stock').add(HttpApiEndpoint.get('list', '/stock'))
new OpenAPIHandler(router)
Bun.serve({})
@Module({})
@ChildControllers([])
class Orders extends Controller {}
class OrderController extends BaseController {}
`,
  python: `import aiohttp
import cherrypy
import falcon
import litestar
import tornado
from bottle import get
from starlette.routing import Mount, Route
app = FastAPI()
router = DefaultRouter()
blueprints = [orders]
urlpatterns = [path('orders', list)]
api = Router(route_handlers=[orders])
config.add_route('orders', '/orders')
config.add_view(list, route_name='orders')
app.register_endpoint('/orders', 'GET', list)
register(view_func=list)
@register_model_view(Order, 'edit')
class Orders(View):
    pass
@app.get('/orders')
def orders(router):
    return router
`,
  go: 'package api\nimport (\n"github.com/gin-gonic/gin"\n)\nfunc Routes(r *gin.Engine) {\nr.GET("/orders", list)\n',
}

/** Reads a text with everything that the packs and the language's reader contain. */
function readWithAll(path: string, text: string): void {
  const { id, functions, declarations, imports, valueImports, given, types, pureTypes, shared } = languageOf(path)
  const ofLanguage = <T extends { language?: LanguageId }>(rules: readonly T[]) =>
    rules.filter((rule) => appliesTo(rule, id))
  for (const read of [functions, declarations, imports, valueImports, given, types, pureTypes]) read?.(text)
  shared?.(text, functions(text))
  for (const { find } of ofLanguage(ENTRIES)) find(text, path)
  for (const { find } of ofLanguage(MOUNTS)) find(text)
  const program = PROGRAMS[id]
  program?.outlineOf?.(text)
  program?.modulesIn?.(text)
  const code = program?.translate(text, path)
  if (code) {
    const sources = { files: [path], textOf: () => text, codeOf: () => code, filesWith: () => [path] }
    program?.routesOf(sources, new Set([path]))
  }
  for (const schema of SCHEMAS) if (schema.files(path)) schema.tables(text, path)
  const patterns = [
    ...ofLanguage(ROLES).flatMap(({ registers, handles, uses }) => [registers, handles, uses]),
    ...ofLanguage(CONCERNS).flatMap(({ variants }) => variants.map(({ texts }) => texts)),
    ...ofLanguage(OPS).map(({ texts }) => texts),
  ]
  for (const pattern of patterns) pattern?.test(text)
}

// Guards against quadratic run time, which would take minutes.
test.each<[path: string, ...pieces: string[]]>([
  [
    'a.ts',
    '\n',
    ' ',
    'a',
    '//\n',
    ') {',
    'a().',
    'a(\n',
    "import { A } from '.",
    'new A<',
    '`${',
    '({a:',
    'a<',
    '=/[',
    'x=>{app.use(',
    'a=[...a,...a]\n',
    'exports.',
    "{ method: 'GET'",
    "method: 'get',",
    "app.all('/a/*', b)\n",
    "a.prefix('/b')\n",
    'return a(b)\n',
    ' @Get()\n  @Get()\n',
    '(req',
    'a((req, res) => {\n',
  ],
  [
    'a.py',
    '\n',
    ' ',
    'a',
    '#\n',
    '# a ',
    'a(\n',
    'class A(B,\n',
    'app.include_router(\n',
    'app.include_router(a)\n',
    "path('/a', b),\n",
    'for a in b:\n',
    'a = [\n',
    '"""',
  ],
  ['a.go', '\n', ' ', 'a', '//\n', 'a(\n', 'a.B().', 'a.Group(', '{"GET", "/a", b},', 'import (\n', '`'],
])('reads %s in linear time, whatever it is full of', (path, ...pieces) => {
  for (const piece of pieces) readWithAll(path, STARTS[languageOf(path).id] + piece.repeat(300_000 / piece.length))
})
