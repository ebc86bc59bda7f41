import type { EntryDefinition, MountPrefix, Pack } from '../../contract.ts'
import { joinPath } from '../../shared/http.ts'
import { registeredHere, routerNames } from '../../shared/method-calls.ts'
import { fastify as example } from '../examples/servers.ts'
import { unrolledCalls } from './loops.ts'
import { routeObjects } from './route-tables.ts'
import { declaredRoutes, pluginsAround, prefixOption } from './router-calls.ts'
import { partsOf, prefixIn, propertiesOf, requiredIn } from './routers.ts'

const CALL = String.raw`\.(?:get|post|put|patch|delete|all|route)\(\s*['"\`{]`
// Clients of other servers are often called `instance`, too.
const ROUTE = new RegExp(String.raw`\bfastify${CALL}|^(?=[^]*?fastify)[^]*?\binstance${CALL}`, 'i')
const RECEIVER = /fastify|server|app/
// `const api = Fastify()`, `(api: FastifyInstance) =>`
const MADE = /\b(\w+)\s*(?:=\s*(?:await\s+)?[fF]astify\(|:\s*FastifyInstance\b)/g

// `register(autoload, { dir: join(__dirname, 'routes') })`
const FOLDER = /\bdir:\s*[\w$.]+\([^()]*?['"]([^'"\n]+)['"]\s*\)/

// `orders`, `routes.orders`
const PLUGIN = /^([\w$]+)(?:\.([\w$]+))?$/
// `register(async function orders(api) { … })`
const WRITTEN_HERE = /^(?:async\s+)?function\s+([\w$]+)/

function receivers(text: string): RegExp {
  const registered = registeredHere(text).map(({ router }) => router)
  const made = /fastify/i.test(text) ? [...Array.from(text.matchAll(MADE), ([, name]) => name), 'instance'] : []
  return new RegExp([RECEIVER.source, ...made, ...registered].join('|'))
}

// The routes of a client that runs without a server.
const MOCK = /[.-]mock\.[jt]sx?$|(?:^|\/)mocks\//

const entries = (text: string, path: string): EntryDefinition[] => [
  ...declaredRoutes(text, () => receivers(text)),
  ...(MOCK.test(path) ? [] : routeObjects(text)),
]

function mounts(text: string): MountPrefix[] {
  if (!text.includes('register')) return []
  const names = routerNames(text)
  const around = pluginsAround(text)
  const calls = unrolledCalls(text).flatMap((call) => {
    // hapi: `server.register([{ plugin: orders }, { plugin: shops }])`
    const plugins = call.method === 'register' ? partsOf(call.args[0]?.startsWith('[') ? call.args[0] : '') : []
    return plugins.length > 0 ? plugins.map((plugin) => ({ ...call, args: [plugin, ...call.args.slice(1)] })) : call
  })
  return calls.flatMap(({ method, args: [first = '', second = ''], owner, start }): MountPrefix[] => {
    if (method !== 'register') return []
    const folder = FOLDER.exec(second)?.[1]
    if (folder) return [{ prefix: prefixIn(text, prefixOption(second)) ?? '', folder, bySubfolder: true }]
    // hapi: `server.register({ plugin: orders, routes: { prefix: '/api' } })`
    const [plugin, options] = first.startsWith('{')
      ? [propertiesOf(first).plugin ?? '', first + second]
      : [first, second]
    const on = names.on(owner, start)
    const [, own] = WRITTEN_HERE.exec(plugin) ?? []
    // `around` already contains its prefix.
    if (own) return [{ prefix: '', name: own, on }]
    const [, name, member] = PLUGIN.exec(plugin) ?? []
    const router = requiredIn(plugin) ?? (name && { name, ...(member && { member }) })
    const given = prefixIn(text, prefixOption(options))
    if (!router || !(given !== undefined || text.includes('\n'))) return []
    return [{ prefix: joinPath(around(start), given ?? ''), ...router, on }]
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
