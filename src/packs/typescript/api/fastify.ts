import type { EntryDefinition, MountPrefix, Pack } from '../../contract.ts'
import { declaredRoutes, joinPath, pathIn, placesIn, pluginsAround, prefixOption } from '../../shared/http.ts'
import { methodCalls, routerNames } from '../../shared/method-calls.ts'
import { fastify as example } from '../examples/servers.ts'
import { prefixIn, requiredIn } from './routers.ts'

const CALL = String.raw`\.(?:get|post|put|patch|delete|all|route)\(\s*['"\`{]`
// Clients of other servers are often called `instance`, too.
const ROUTE = new RegExp(String.raw`\bfastify${CALL}|^(?=[^]*?fastify)[^]*?\binstance${CALL}`, 'i')
const RECEIVER = /fastify|server|app/
// `const api = Fastify()`, `(api: FastifyInstance) =>`
const MADE = /\b(\w+)\s*(?:=\s*(?:await\s+)?[fF]astify\(|:\s*FastifyInstance\b)/g

const METHOD = /\bmethod:\s*\[?\s*['"`](\w+)['"`]/
const URL = /\burl:\s*([^\n,}]+)/
// `register(autoload, { dir: join(__dirname, 'routes') })`
const FOLDER = /\bdir:\s*[\w$.]+\([^()]*?['"]([^'"\n]+)['"]\s*\)/

function receivers(text: string): RegExp {
  const made = Array.from(text.matchAll(MADE), ([, name]) => name)
  return new RegExp([RECEIVER.source, ...(/fastify/i.test(text) ? ['instance'] : []), ...made].join('|'))
}

function entries(text: string): EntryDefinition[] {
  const routes = declaredRoutes(text, () => receivers(text))
  return text.includes('.route(') ? [...routes, ...routeObjects(text)] : routes
}

function routeObjects(text: string): EntryDefinition[] {
  const placeOf = placesIn(text)
  return methodCalls(text).flatMap(({ method: name, args: [options = ''], line, owner, start }): EntryDefinition[] => {
    if (name !== 'route' || !options.startsWith('{')) return []
    const [, method] = METHOD.exec(options) ?? []
    const url = pathIn(text, URL.exec(options)?.[1]?.trim())
    if (!method || url === undefined) return []
    const { on, under } = placeOf(owner, start)
    return [{ api: 'http', root: method.toUpperCase(), field: joinPath(under, url), line, on }]
  })
}

function mounts(text: string): MountPrefix[] {
  if (!text.includes('register')) return []
  const names = routerNames(text)
  const around = pluginsAround(text)
  return methodCalls(text).flatMap(({ method, args: [plugin = '', options = ''], owner, start }): MountPrefix[] => {
    if (method !== 'register') return []
    const folder = FOLDER.exec(options)?.[1]
    if (folder) return [{ prefix: '', folder }]
    const router = requiredIn(plugin) ?? (/^[\w$]+$/.test(plugin) && { name: plugin })
    const given = prefixIn(text, prefixOption(options))
    if (!router || !(given !== undefined || text.includes('\n'))) return []
    return [{ prefix: joinPath(around(start), given ?? ''), ...router, on: names.on(owner, start) }]
  })
}

export const fastify: Pack = {
  id: 'typescript/api/fastify',
  name: 'Fastify',
  libraries: { fastify: ['Fastify', 'framework'] },
  roles: [{ layer: 'entry', registers: ROUTE, imports: /^fastify$/ }],
  entries,
  mounts: { ere: '\\.register\\(', find: mounts },
  example: { api: [example] },
}
