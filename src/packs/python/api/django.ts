import type { EntryDefinition, MountPrefix, Pack } from '../../contract.ts'
import { joinPath } from '../../shared/http.ts'
import { django as example } from '../examples/django.ts'
import { functionsIn } from '../functions.ts'
import { modelViews } from './model-views.ts'
import { patternPath } from './paths.ts'
import { endpoints, registeredViewSets, routersIn } from './registrations.ts'
import { USES_TORNADO } from './route-tables.ts'
import { routerNames, routersGiven } from './router-names.ts'
import { rowsOf, tableOf } from './url-tables.ts'
import { usualMethods } from './usual-methods.ts'
import { viewRoutes } from './view-sets.ts'

const PATH = '\\b(?:(?:re_)?path|url)\\(\\s*r?([\'"])(?:(?!\\1).)*\\1\\s*,\\s*'
// `urls.py`, `urls/orders.py`
const TABLE = /(?:^|\/)urls(?:\/\w+)?\.py$/
const DECLARES =
  /\burlpatterns\b|urls(?<=^(?:\w+_)?urls)\s*=\s*\[\s*(?:re_)?path\(|\.register(?:_endpoint)?\((?:(?<=[rR]outer\.\w+\()|[^,()]*,\s*[\w.]*View)|\.as_asgi\(/m
const RETURNS_TABLE = /path\((?<=(?:\breturn\s*|^[ \t]+\w*urls\s*=\s*)\[\s*(?:re_)?path\()/m
// These paths are below that of the model in Django's admin pages.
const ADMIN_TABLE = /\bdef get_urls\(self\b/

const declaresRoutes = (text: string, path: string): boolean =>
  TABLE.test(path) || DECLARES.test(text) || (RETURNS_TABLE.test(text) && !ADMIN_TABLE.test(text))

// `views.list`, `ListView.as_view`, also inside decorators: `cache_page(60)(views.list)`
const VIEW = /^(?:\w+(?:\([^()]*\))?\((?=[A-Za-z_]))*([\w.]+)/

// `OrderViewSet.as_view({'get': 'list'})`
const AS_VIEW = /(\.as_view\()\s*(?:\{([^}]*)\})?/
const PAIR = /['"](\w+)['"]\s*:\s*['"](\w+)['"]/g
// `OrderView.as_view(http_method_names=['get', 'patch'])`
const ALLOWED = /\bhttp_method_names\s*=\s*[[(]([^\])]*)/
const VERB = /\b(?:get|post|put|patch|delete)\b/g

function entries(text: string, path: string): EntryDefinition[] {
  const ofModels = text.includes('@register_model_view(') ? modelViews(text) : []
  return [...ofModels, ...tableEntries(text, path)]
}

function tableEntries(text: string, path: string): EntryDefinition[] {
  if (!declaresRoutes(text, path) || USES_TORNADO.test(text)) return []
  const views = rowsOf(text).flatMap(({ line, path: own, under, on, target }): EntryDefinition[] => {
    const handler = VIEW.exec(target)?.[1]
    if (!handler || /^(?:include|URLRouter)\(/.test(target) || tableOf(target)) return []
    const [, isClass, methods = ''] = AS_VIEW.exec(target) ?? []
    const allowed = ALLOWED.exec(target)?.[1]?.match(VERB) ?? []
    const given = [
      ...Array.from(methods.matchAll(PAIR), ([, verb = '', name = '']) => [verb, name] as const),
      ...allowed.map((verb) => [verb, verb] as const),
    ]
    const view = given.length > 0 ? given : 'itself'
    const field = joinPath(under, patternPath(own))
    const isSocket = target.includes('.as_asgi(')
    const root = isSocket ? 'WS' : (isClass && usualMethods(handler, text).join('/')) || 'ALL'
    const parameter = parameterWith(text, on, handler)
    const from = { ...(on && { on }), ...(parameter !== -1 && { handlerParameter: parameter }) }
    return [{ api: 'http', root, field, line, handler, ...(!isSocket && { view }), ...from }]
  })
  return [...views, ...registeredViewSets(text), ...endpoints(text)]
}

/** Returns 0 for `views.list` in the table of `def order_urls(views)`, and -1 if the function has no such parameter. */
function parameterWith(text: string, table: string | undefined, handler: string): number {
  const { params } = functionsIn(text).find(({ name }) => name === table) ?? {}
  return params ? [...params.keys()].indexOf(handler.replace(/\..*/s, '')) : -1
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

// The table of a package is often in one of its modules.
const IMPORTED = /^from\s+([\w.]+)\s+import\s+urlpatterns[ \t]*$/gm

// Most texts can be excluded by a faster pattern.
const MAY_MOUNT = /(?:path|url|Router)\(|urls|patterns/

function mounts(text: string): MountPrefix[] {
  if (!MAY_MOUNT.test(text)) return []
  const included = rowsOf(text).flatMap(({ path, under, on, target }): MountPrefix[] => {
    const table = tableOf(target)
    const prefix = under === '/' ? patternPath(path) : joinPath(under, patternPath(path))
    return table ? [{ prefix, ...table, ...(on && { on }) }] : []
  })
  const imported = Array.from(text.matchAll(IMPORTED), ([, module]) => ({ prefix: '', module }))
  const routers = routersIn(text)
  return [...included, ...imported, ...routersGiven(text, routers, routerNames(text, routers))]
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
    // `manage.py` runs them, and cron jobs call it.
    { layer: 'entry', registers: /^class\s+Command\(\s*(?:\w+\.)*\w*Command\b/m },
  ],
  entries,
  entriesEre: '@register_model_view\\(',
  handlerMethods,
  viewRoutes,
  mounts: {
    ere: 'include\\(|[._]urls[,)]|import urlpatterns|urlpatterns([[:space:]]*\\+?=[[:space:]]*|\\.extend\\()[a-z_]',
    find: mounts,
  },
  example: { api: [example] },
}
