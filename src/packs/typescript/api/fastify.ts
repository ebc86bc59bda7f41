import { type EntryDefinition, lineAt, type MountPrefix, type Pack } from '../../contract.ts'
import { declaredRoutes, joinPath } from '../../shared/http.ts'
import { fastify as example } from '../examples/servers.ts'

const ROUTE = /\b(?:fastify|instance)\.(?:get|post|put|patch|delete|all|route)\(\s*['"`{]/
const RECEIVER = /fastify|instance|server|app/

const ROUTE_OBJECT = /\.route\(\s*(\{[^}]*)/g
const METHOD = /\bmethod:\s*\[?\s*['"`](\w+)['"`]/
const URL = /\burl:\s*(['"`])(.*?)\1/

const MOUNT = /\.register\(\s*([\w$]+)\s*,\s*\{[^}]*?\bprefix:\s*['"`](\/[^'"`\n]*)['"`]/g

function routeObjects(text: string): EntryDefinition[] {
  return [...text.matchAll(ROUTE_OBJECT)].flatMap((call): EntryDefinition[] => {
    const [, method] = METHOD.exec(call[1] ?? '') ?? []
    const [, , url] = URL.exec(call[1] ?? '') ?? []
    if (!method || url === undefined) return []
    return [{ api: 'http', root: method.toUpperCase(), field: joinPath(url), line: lineAt(text, call.index) }]
  })
}

const mounts = (text: string): MountPrefix[] =>
  Array.from(text.matchAll(MOUNT), ([, name = '', prefix = '']) => ({ prefix, name }))

export const fastify: Pack = {
  id: 'typescript/api/fastify',
  name: 'Fastify',
  libraries: { fastify: ['Fastify', 'framework'] },
  roles: [{ layer: 'entry', registers: ROUTE, imports: /^fastify$/ }],
  entries: (text) => [...declaredRoutes(text, RECEIVER), ...routeObjects(text)],
  mounts: { ere: '\\.register\\([^)]*prefix', find: mounts },
  example: { api: [example] },
}
