import { type EntryDefinition, lineAt, type Pack } from '../../contract.ts'
import { codeOf } from '../../shared/code.ts'
import { pathFromSegments } from '../../shared/http.ts'

// `createFileRoute('/orders')({ server: { handlers: { GET: … } } })`, and older forms for routes without a page
const ROUTE = /\bcreate(?:Server|API)?FileRoute\(\s*(['"`])(.*?)\1\s*\)/
const HANDLER = /^[ \t]*(?:async\s+)?(GET|POST|PUT|PATCH|DELETE|HEAD|OPTIONS|ANY)\s*[:(]/gm
// `export const placeOrder = createServerFn({ method: 'POST' })`
const SERVER_FUNCTION = /\bconst\s+([\w$]+)\s*=\s*createServerFn\(/g

function entries(text: string): EntryDefinition[] {
  const created = text.includes('createServerFn(') ? text.matchAll(SERVER_FUNCTION) : []
  const functions = Array.from(created, ({ 1: field = '', index }): EntryDefinition => {
    return { api: 'action', root: 'Action', field, line: lineAt(text, index) }
  })
  const [, , path] = (text.includes('FileRoute(') && ROUTE.exec(text)) || []
  if (path === undefined) return functions
  const field = pathFromSegments(path.split('/'))
  const handlers = Array.from(codeOf(text, 'script').bare.matchAll(HANDLER), ({ 1: method = '', index }) => {
    const root = method === 'ANY' ? 'ALL' : method
    return { api: 'http', root, field, line: lineAt(text, index) } as const
  })
  return [...handlers, ...functions]
}

export const tanstack: Pack = {
  id: 'typescript/api/tanstack',
  name: 'TanStack Start',
  libraries: {
    '@tanstack/react-start': ['TanStack Start', 'framework'],
    '@tanstack/solid-start': ['TanStack Start', 'framework'],
  },
  roles: [{ layer: 'entry', registers: /\bcreateServerFn\(/ }],
  entries,
}
