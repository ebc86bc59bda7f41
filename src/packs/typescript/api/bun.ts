import { type EntryDefinition, lineAt, type Pack } from '../../contract.ts'
import { joinPath } from '../../shared/http.ts'
import { methodCalls } from '../../shared/method-calls.ts'
import { partsOf, propertiesOf } from './routers.ts'

// `'/orders/:id': (request) => …`, `'/orders': { GET: list, POST: place }`
const ROUTE = /^(['"`])(\/[^'"`\n]*)\1\s*:\s*(.*)$/s
const METHOD = /^(?:async\s+)?(GET|POST|PUT|PATCH|DELETE|HEAD|OPTIONS)\b/

/** Reads `Bun.serve({ routes: { … } })`. */
function entries(text: string): EntryDefinition[] {
  if (!text.includes('Bun.serve')) return []
  return methodCalls(text).flatMap(({ owner, method, args: [options = ''], start }) => {
    if (owner !== 'Bun' || method !== 'serve') return []
    return partsOf(propertiesOf(options).routes ?? '').flatMap((route) => {
      const [, , path = '', handler = ''] = ROUTE.exec(route) ?? []
      const methods = partsOf(handler).flatMap((part) => METHOD.exec(part)?.[1] ?? [])
      const line = lineAt(text, text.indexOf(route, start))
      return (path ? (methods.length > 0 ? methods : ['ALL']) : []).map((root) => {
        return { api: 'http' as const, root, field: joinPath(path), line }
      })
    })
  })
}

export const bun: Pack = {
  id: 'typescript/api/bun',
  name: 'Bun',
  libraries: { bun: ['Bun', 'framework'] },
  roles: [{ layer: 'entry', registers: /\bBun\.serve\b/ }],
  entries,
  entriesEre: 'Bun\\.serve',
}
