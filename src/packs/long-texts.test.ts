import { test } from 'vitest'
import type { LanguageId } from '../../common/records/profile.ts'
import { appliesTo, CONCERNS, ENTRIES, languageOf, MOUNTS, OPS, ROLES, SCHEMAS } from './registry.ts'

// Packs skip texts without their framework.
const STARTS: Record<LanguageId, string> = {
  typescript:
    "import { Worker } from 'bullmq'\nconst app = express()\napp.get('/orders', list)\nconst api = new Hono()\n",
  python: `import tornado
import litestar
from starlette.routing import Route
app = FastAPI()
router = DefaultRouter()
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
    'exports.',
    "{ method: 'GET'",
    "method: 'get',",
  ],
  ['a.py', '\n', ' ', 'a', '#\n', '# a ', 'a(\n', 'class A(B,\n', 'app.include_router(\n', "path('/a', b),\n", '"""'],
  ['a.go', '\n', ' ', 'a', '//\n', 'a(\n', 'a.B().', 'a.Group(', '{"GET", "/a", b},', 'import (\n', '`'],
])('reads %s in linear time, whatever it is full of', (path, ...pieces) => {
  for (const piece of pieces) readWithAll(path, STARTS[languageOf(path).id] + piece.repeat(300_000 / piece.length))
})
