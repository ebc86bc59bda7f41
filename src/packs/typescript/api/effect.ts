import type { EntryDefinition, MountPrefix, Pack } from '../../contract.ts'
import { codeOf } from '../../shared/code.ts'
import { joinPath } from '../../shared/http.ts'
import { type MethodCall, methodCalls } from '../../shared/method-calls.ts'
import { parenthesesAround } from '../../shared/parentheses-around.ts'
import { pathIn } from '../../shared/path-values.ts'
import { prefixIn } from './routers.ts'

// `class Orders extends HttpApiGroup.make('orders')`, `const api = HttpApi.make('shop')`
const DECLARED = /\b(?:class\s+([\w$]+)\s+extends|(?:const|let|var)\s+([\w$]+)\s*=)\s*HttpApi(?:Group)?\.make\(/g

/** Returns the name of the API or group that is declared around a position. */
function ownerIn(text: string): (index: number) => string | undefined {
  const declared = Array.from(text.matchAll(DECLARED), ({ 1: type, 2: name = type, index }) => ({ name, index }))
  return (index) => declared.findLast((each) => each.index < index)?.name
}

/** `from` is the position of the parenthesis around the chain of calls; 0 if there is none. */
function prefixesIn(text: string): (Pick<MethodCall, 'start'> & { prefix: string; from: number })[] {
  const around = parenthesesAround(codeOf(text, 'script'))
  return methodCalls(text).flatMap(({ method, args, start }) => {
    const prefix = method === 'prefix' && pathIn(text, args[0])
    return prefix ? [{ prefix, start, from: around(start - 1)?.[0] ?? 0 }] : []
  })
}

function entries(text: string): EntryDefinition[] {
  if (!text.includes('HttpApiEndpoint.')) return []
  const ownerOf = ownerIn(text)
  const prefixes = prefixesIn(text)
  return methodCalls(text).flatMap(({ owner, method, args: [, given], start, end, line }): EntryDefinition[] => {
    if (owner !== 'HttpApiEndpoint') return []
    // The path may also be in a template string behind the call.
    const path = given ? pathIn(text, given) : /^\)\s*`([^`]*)`/.exec(text.slice(end, end + LONGEST_PATH))?.[1]
    if (path === undefined) return []
    const on = ownerOf(start)
    const outer = prefixes.filter((each) => each.from <= start && start < each.start && ownerOf(each.start) === on)
    const root = method === 'del' ? 'DELETE' : method.toUpperCase()
    const field = joinPath(...outer.reverse().map(({ prefix }) => prefix), path)
    return [{ api: 'http', root, field, line, ...(on && { on }) }]
  })
}

const LONGEST_PATH = 200
// `Orders`, `Shop.Orders`, `Orders.prefix('/orders')`
const GROUP = /^([A-Z][\w$]*)(?:\.([A-Z][\w$]*))?(?:\.prefix\(([^()]*)\)|$)/

/** Finds the groups of an API, and the prefixes of both. */
function mounts(text: string): MountPrefix[] {
  if (!/\bHttpApi(?:Group)?\.make\(/.test(text)) return []
  const ownerOf = ownerIn(text)
  const own = prefixesIn(text).flatMap(({ prefix, start, from }) => (from === 0 ? { prefix, on: ownerOf(start) } : []))
  const added = methodCalls(text).flatMap(({ method, args: [group = ''], start }) => {
    const [, name, member, under] = (method === 'add' && GROUP.exec(group)) || []
    return name ? [{ prefix: prefixIn(text, under) ?? '', name, ...(member && { member }), on: ownerOf(start) }] : []
  })
  return [...own, ...added]
}

export const effect: Pack = {
  id: 'typescript/api/effect',
  name: 'Effect Platform',
  libraries: { '@effect/platform': ['Effect Platform', 'framework'] },
  roles: [{ layer: 'entry', registers: /\bHttpApiEndpoint\.\w+\(|\bHttpApiBuilder\.group\(/ }],
  entries,
  entriesEre: 'HttpApiEndpoint\\.',
  mounts: { ere: 'HttpApi(Group)?\\.make\\(', find: mounts },
}
