import { type EntryDefinition, lineAt } from '../../contract.ts'
import { codeOf } from '../../shared/code.ts'
import { joinPath } from '../../shared/http.ts'
import { methodCalls } from '../../shared/method-calls.ts'
import { pathsIn, placesIn } from './router-calls.ts'

const CREATED = /(?:(?<![\w$])([\w$]+)\s*=\s*)?\bcreateRoute\(/g
const METHOD = /\bmethod:\s*['"`](\w+)['"`]/
const PATH = /\bpath:\s*(['"`])(.*?)\1/

/** Reads the method and the path of an OpenAPI description. */
export function describedRoute(description: string): Pick<EntryDefinition, 'root' | 'field'> | undefined {
  const [, method] = METHOD.exec(description) ?? []
  const [, , path] = PATH.exec(description) ?? []
  if (!method || path === undefined) return undefined
  return { root: method.toUpperCase(), field: path.replace(/\{(\w+)[^}]*\}/g, ':$1') }
}

/** Finds routes with an OpenAPI description: `createRoute({ method, path, … })`, then `app.openapi(route, handler)`. */
export function describedRoutes(text: string): EntryDefinition[] {
  if (!text.includes('createRoute(')) return []
  const { bare, pair } = codeOf(text, 'script')
  const placeOf = placesIn(text)
  const used = methodCalls(text).filter(({ method }) => method === 'openapi')
  return [...bare.matchAll(CREATED)].flatMap(({ 0: call, 1: name, index }): EntryDefinition[] => {
    const start = index + call.length
    const route = describedRoute(text.slice(start, pair.get(start - 1) ?? start))
    if (!route) return []
    const use = used.find(({ args, ...each }) => args[0] === name || (each.start <= index && index < each.end))
    const { on, under = '' } = use ? placeOf(use.owner, use.start) : {}
    const field = joinPath(under, route.field)
    return [{ api: 'http', root: route.root, field, line: use?.line ?? lineAt(text, index), ...(on && { on }) }]
  })
}

const LISTED_METHOD = /['"`](GET|POST|PUT|PATCH|DELETE|HEAD|OPTIONS|ALL)['"`]/g

/** Finds routes with several methods: `app.on(['GET', 'HEAD'], '/orders/:id', show)`. */
export function routesOfMethods(text: string): EntryDefinition[] {
  if (!text.includes('.on(')) return []
  const placeOf = placesIn(text)
  return methodCalls(text).flatMap(({ method, args: [methods = '', path, handler], owner, start, line }) => {
    if (method !== 'on' || !handler) return []
    const { on, under } = placeOf(owner, start)
    return Array.from(methods.matchAll(LISTED_METHOD), ([, root = '']) =>
      pathsIn(text, path).map((each) => ({ api: 'http' as const, root, field: joinPath(under, each), line, on })),
    ).flat()
  })
}
