import type { EntryDefinition } from '../../contract.ts'

const METHOD = /\bmethod:\s*['"`](\w+)['"`]/
const PATH = /\bpath:\s*(['"`])(.*?)\1/

/** Reads the method and the path of an OpenAPI description: `{ method: 'GET', path: '/orders/{id}' }`. */
export function describedRoute(description: string): Pick<EntryDefinition, 'root' | 'field'> | undefined {
  const [, method] = METHOD.exec(description) ?? []
  const [, , path] = PATH.exec(description) ?? []
  if (!method || path === undefined) return undefined
  return { root: method.toUpperCase(), field: path.replace(/\{(\w+)[^}]*\}/g, ':$1') }
}
