import type { EntryDefinition, MountPrefix, Pack } from '../../contract.ts'
import { joinPath } from '../../shared/http.ts'
import { argumentOf, type Call, callsOf, textIn } from '../calls.ts'
import { django as example } from '../examples/django.ts'
import { patternPath } from './paths.ts'
import { USES_TORNADO } from './route-tables.ts'
import { routerNames, routersGiven } from './router-names.ts'
import { rowsOf, tableOf } from './url-tables.ts'
import { usualMethods } from './usual-methods.ts'
import { viewRoutes } from './view-sets.ts'

const PATH = '\\b(?:(?:re_)?path|url)\\(\\s*r?([\'"])(?:(?!\\1).)*\\1\\s*,\\s*'
// `router = DefaultRouter()`, `items = NestedSimpleRouter(router, 'orders', lookup='order')`
const ROUTER = /^[ \t]*(\w+)\s*(?::[^=\n]*)?=\s*[\w.]*?(Nested\w*)?Router\(/gm
// Without a name, it continues a registration: `router.register('orders', Orders).register('items', Items)`
const VIEWSETS = /(?:\b(\w+)|\)[\s\\]*)\.register\(/g
const TABLE = /(?:^|\/)urls\.py$/
const DECLARES = /\burlpatterns\b|[rR]outer\.register\(|\.register\([^,()]*,\s*[\w.]*View/

// `views.list`, `ListView.as_view`, also inside decorators: `cache_page(60)(views.list)`
const VIEW = /^(?:\w+(?:\([^()]*\))?\((?=[A-Za-z_]))*([\w.]+)/

// `OrderViewSet.as_view({'get': 'list'})`
const AS_VIEW = /(\.as_view\()\s*(?:\{([^}]*)\})?/
const PAIR = /['"](\w+)['"]\s*:\s*['"](\w+)['"]/g
// `OrderView.as_view(http_method_names=['get', 'patch'])`
const ALLOWED = /\bhttp_method_names\s*=\s*[[(]([^\])]*)/
const VERB = /\b(?:get|post|put|patch|delete)\b/g

// drf-extensions: `orders = router.register('orders', OrderViewSet)`, `orders.register('items', …)`
const REGISTERED = /^[ \t]*(\w+)\s*=\s*(\w+)\.register\(/gm

/** Returns the paths that nested routers put before their routes, by router. */
function nestedPaths(text: string, routers: readonly Call[]): Map<string, string> {
  const paths = new Map<string, string>()
  for (const call of routers) {
    const [name = '', isNested] = call.names
    const parent = textIn(text, argumentOf(call, 'parent_prefix', 1))
    if (!isNested || parent === undefined) continue
    const outer = paths.get(argumentOf(call, 'parent_router', 0) ?? '') ?? ''
    const row = textIn(text, argumentOf(call, 'lookup')) ?? 'nested'
    paths.set(name, joinPath(outer, patternPath(parent), `:${row}_pk`))
  }
  for (const call of callsOf(text, REGISTERED)) {
    const [name = '', router = ''] = call.names
    const parent = textIn(text, argumentOf(call, 'prefix', 0))
    if (parent !== undefined && name !== router)
      paths.set(name, joinPath(paths.get(router) ?? '', patternPath(parent), `:${name}_pk`))
  }
  return paths
}

function entries(text: string, path: string): EntryDefinition[] {
  if ((!TABLE.test(path) && !DECLARES.test(text)) || USES_TORNADO.test(text)) return []
  const views = rowsOf(text).flatMap(({ line, path: own, under, on, target }): EntryDefinition[] => {
    const handler = VIEW.exec(target)?.[1]
    if (!handler || target.startsWith('include(') || tableOf(target)) return []
    const [, isClass, methods = ''] = AS_VIEW.exec(target) ?? []
    const allowed = ALLOWED.exec(target)?.[1]?.match(VERB) ?? []
    const given = [
      ...Array.from(methods.matchAll(PAIR), ([, verb = '', name = '']) => [verb, name] as const),
      ...allowed.map((verb) => [verb, verb] as const),
    ]
    const view = given.length > 0 ? given : 'itself'
    const field = joinPath(under, patternPath(own))
    const root = (isClass && usualMethods(handler, text).join('/')) || 'ALL'
    return [{ api: 'http', root, field, line, handler, ...(isClass && { view }), ...(on && { on }) }]
  })
  const routers = callsOf(text, ROUTER)
  const nameAt = routerNames(text, routers)
  const nested = nestedPaths(text, routers)
  let last = { end: 0, router: '', field: '' }
  const viewSets = callsOf(text, VIEWSETS).flatMap((call): EntryDefinition[] => {
    const isNested = call.names[0] === undefined && /^\)[\s\\]*\.register\($/.test(text.slice(last.end, call.start))
    const router = call.names[0] ?? (isNested ? last.router : '')
    const outer = isNested ? joinPath(last.field, ':parent_pk') : (nested.get(router) ?? '')
    const own = textIn(text, argumentOf(call, 'prefix', 0))
    const handler = /^[\w.]+/.exec(argumentOf(call, 'viewset', 1) ?? '')?.[0]
    if (own === undefined || !handler || !(/router$/i.test(router) || /View/i.test(handler))) return []
    const field = joinPath(outer, patternPath(own))
    last = { end: call.end, router, field }
    return [
      { api: 'http', root: 'ALL', field, line: call.line, handler, on: nameAt(router, call.start), view: 'on router' },
    ]
  })
  return [...views, ...viewSets]
}

function handlerMethods(decorators: readonly string[]): string[] {
  const text = decorators.join('\n')
  const list = /@(?:require_http_methods|api_view)\(\s*[[(]([^\])]*)/.exec(text)?.[1]
  if (list !== undefined) return list.toUpperCase().match(/\w+/g) ?? []
  if (/@api_view\(\s*\)/.test(text)) return ['GET']
  const one = /@require_(GET|POST|safe)\b/.exec(text)?.[1]
  if (!one) return []
  return [one === 'POST' ? 'POST' : 'GET']
}

function mounts(text: string): MountPrefix[] {
  const included = rowsOf(text).flatMap(({ path, under, on, target }): MountPrefix[] => {
    const table = tableOf(target)
    const prefix = under === '/' ? patternPath(path) : joinPath(under, patternPath(path))
    return table ? [{ prefix, ...table, ...(on && { on }) }] : []
  })
  const routers = callsOf(text, ROUTER)
  return [...included, ...routersGiven(text, routers, routerNames(text, routers))]
}

export const django: Pack = {
  id: 'python/api/django',
  name: 'Django and Django REST framework',
  libraries: {
    django: ['Django', 'framework'],
    djangorestframework: ['Django REST framework', 'api'],
    'django-ninja': ['Django Ninja', 'api'],
  },
  roles: [
    {
      layer: 'entry',
      registers: new RegExp(
        `${PATH}[\\w.]+(?:\\.as_view\\(\\))?\\s*[,)]|[rR]outer\\.register\\(|` +
          '\\bclass\\s+\\w+\\(\\s*[\\w.]*(?:APIView|ViewSet|View)\\s*\\)',
      ),
      imports: /^(?:django\.(?:http|shortcuts|urls|views)|rest_framework)(?:\.|$)/,
    },
  ],
  entries,
  handlerMethods,
  viewRoutes,
  mounts: { ere: 'include\\(|[._]urls[,)]|urlpatterns( as |[[:space:]]*\\+?=[[:space:]]*[a-z_])', find: mounts },
  example: { api: [example] },
}
