import { type EntryDefinition, lineAt, type Pack } from '../../contract.ts'
import { codeOf } from '../../shared/code.ts'
import { joinPath } from '../../shared/http.ts'

const ROUTES_FILE = /(?:^|\/)config\/routes\.[jt]s$/
const TABLE = /\bexports\.routes\s*=\s*\{/
const ROUTE = /^[ \t]*(['"])(?:(get|post|put|patch|delete|head|options|all)\s+)?((?:\/|r\|)[^'"\n]*)\1[ \t]*:\s*/gim
// `'orders/show'`, `{ action: 'orders/show', cors: false }`, `'OrdersController.show'`
const ACTION = /(?:\{[^{}]*?\baction\s*:\s*)?['"]([\w/.-]+)['"]/y
const METHOD_OF_CONTROLLER = /^(.+Controller)\.(\w+)$/

/** Reads `module.exports.routes = { 'GET /orders/:id': 'orders/show' }`. Each action has a file of its own. */
function entries(text: string, path: string): EntryDefinition[] {
  if (!ROUTES_FILE.test(path) || !TABLE.test(text)) return []
  const { bare } = codeOf(text, 'script')
  return Array.from(text.matchAll(ROUTE), ({ 0: key, 1: quote = '', 2: root = 'all', 3: address = '', index }) => {
    const start = index + key.indexOf(quote)
    if (bare[start] !== quote) return []
    ACTION.lastIndex = index + key.length
    const action = ACTION.exec(text)?.[1]
    const [, module = action, handler = 'fn'] = METHOD_OF_CONTROLLER.exec(action ?? '') ?? []
    return {
      api: 'http' as const,
      root: root.toUpperCase(),
      field: joinPath(pathOf(address)),
      line: lineAt(text, start),
      ...(module && { handler, module: `../api/controllers/${module}` }),
    }
  }).flat()
}

/** Returns `/files/:id` for `r|^/files/(\\d+)$|id`, which lists the names of its groups. */
function pathOf(address: string): string {
  const [, pattern, list = ''] = /^r\|\^?(.*?)\$?\|(.*)$/.exec(address) ?? []
  const names = list.split(',')
  return pattern?.replace(/\([^()]*\)/g, () => `:${names.shift()}`).replaceAll('\\', '') ?? address
}

export const sails: Pack = {
  id: 'typescript/api/sails',
  name: 'Sails',
  libraries: { sails: ['Sails', 'framework'] },
  roles: [{ layer: 'entry', registers: TABLE }],
  entries,
  entriesEre: 'exports\\.routes[[:space:]]*=',
}
