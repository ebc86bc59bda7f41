import type { OpRule, Pack } from '../../contract.ts'
import { snake, storedStructs, XORM_TAG } from './structs.ts'

const SOURCE = 'XORM model'

// Other structs only hold the result of a query.
const HAS_KEY = /\bxorm:"[^"]*\b(?:pk|autoincr)\b/i

const SESSION = String.raw`\b(?:s|x|e|sess|[sS]ession|[eE]ngine|[dD][bB]|NewSession\([^()]*\))`
const CALLS = String.raw`(?:\.\s*\w+\((?:[^()]|\((?:[^()]|\([^()]*\))*\))*\))*\.\s*`
// `&order`, `&Order{}`, `new(models.Order)`
const ROW = String.raw`\(\s*(?:new\()?&?(?:\[\]\*?)?(?:\w+\.)?(\w+)`

const rule = (kind: 'read' | 'write', verb: string, methods: string): OpRule => ({
  kind,
  re: new RegExp(`${SESSION}${CALLS}(?:${methods})${ROW}`),
  target: ([, row]) => `table:${row}`,
  verb: () => verb,
  // Other objects have these methods, too.
  weak: SOURCE,
})

export const xorm: Pack = {
  id: 'go/data/xorm',
  name: 'XORM',
  libraries: { 'xorm.io/xorm': ['XORM', 'orm'] },
  roles: [
    { layer: 'data', imports: /^xorm\.io\/(?:xorm|builder)(?:\/|$)/ },
    // `s.engine.Where(…).Get(order)`: only one file of a package may import the library.
    { layer: 'data', uses: /\b[eE]ngine\.(?:Where|ID|Insert|NewSession|SQL|OrderBy)\(/ },
  ],
  ops: [
    rule('write', 'INSERT', 'Insert|InsertOne|InsertMulti'),
    rule('write', 'UPDATE', 'Update'),
    rule('write', 'DELETE', 'Delete'),
    rule('read', 'SELECT', 'Get|Find|FindAndCount|Exist|Count|Iterate'),
  ],
  schema: {
    files: (path) => path.endsWith('.go') && !path.endsWith('_test.go'),
    tables: (text) => (XORM_TAG.test(text) ? storedStructs(text, (_, body) => HAS_KEY.test(body), SOURCE, snake) : []),
  },
}
