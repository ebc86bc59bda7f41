import type { EntryDefinition } from '../../contract.ts'
import { joinPath } from '../../shared/http.ts'
import { argumentOf, type Call, callsOf, textIn } from '../calls.ts'
import { patternPath } from './paths.ts'
import { routerNames } from './router-names.ts'

// `router = DefaultRouter()`, `items = NestedSimpleRouter(router, 'orders', lookup='order')`
const ROUTER = /^[ \t]*(\w+)\s*(?::[^=\n]*)?=\s*[\w.]*?(Nested\w*)?Router\(/gm
// Without a name, it continues a registration: `router.register('orders', Orders).register('items', Items)`
const VIEWSETS = /(?:\b(\w+)|\)[\s\\]*)\.register\(/g
// `router.register('orders', OrderViewSet, [Nested('items', ItemViewSet)])`
const NESTED = /\bNested\(/g
// drf-extensions: `orders = router.register('orders', OrderViewSet)`, `orders.register('items', …)`
const REGISTERED = /^[ \t]*(\w+)\s*=\s*(\w+)\.register\(/gm

/** Returns the assignments of new routers of Django REST framework. */
export const routersIn = (text: string): Call[] => callsOf(text, ROUTER)

// Wagtail: `api_router.register_endpoint('pages', PagesAPIViewSet)`
const ENDPOINTS = /\b(\w+)\.register_endpoint\(/g

interface Registration extends Call {
  prefix: string
  handler: string
}

function registrationsIn(text: string, pattern: RegExp): Registration[] {
  return callsOf(text, pattern).flatMap((call) => {
    const prefix = textIn(text, argumentOf(call, 'prefix', 0))
    const handler = /^[\w.]+/.exec(argumentOf(call, 'viewset', 1) ?? '')?.[0]
    return prefix === undefined || !handler ? [] : [{ ...call, prefix: patternPath(prefix), handler }]
  })
}

/** The path that a nested router puts before its routes, with the view sets of its parameters. */
type Above = Required<Pick<EntryDefinition, 'field' | 'parentViews'>>

const below = ({ field, parentViews }: Above, prefix: string, row: string, handler?: string): Above => ({
  field: joinPath(field, prefix, `:${row}_pk`),
  parentViews: { ...parentViews, ...(handler && { [`${row}_pk`]: handler }) },
})

const TOP: Above = { field: '', parentViews: {} }

/** Returns the nested routers by name. */
function nestedRouters(text: string, routers: readonly Call[], all: readonly Registration[]): Map<string, Above> {
  const nested = new Map<string, Above>()
  for (const call of routers) {
    const [name = '', isNested] = call.names
    const parent = textIn(text, argumentOf(call, 'parent_prefix', 1))
    if (!isNested || parent === undefined) continue
    const router = argumentOf(call, 'parent_router', 0) ?? ''
    const prefix = patternPath(parent)
    const row = textIn(text, argumentOf(call, 'lookup')) ?? 'nested'
    const handler = all.find((each) => each.names[0] === router && each.prefix === prefix)?.handler
    nested.set(name, below(nested.get(router) ?? TOP, prefix, row, handler))
  }
  for (const { names, prefix } of registrationsIn(text, REGISTERED)) {
    const [name = '', router = ''] = names
    if (name !== router) nested.set(name, below(nested.get(router) ?? TOP, prefix, name))
  }
  return nested
}

/** Returns the view sets that are registered on routers. */
export function registeredViewSets(text: string): EntryDefinition[] {
  const routers = routersIn(text)
  const nameAt = routerNames(text, routers)
  const all = registrationsIn(text, VIEWSETS)
  const inPlace = registrationsIn(text, NESTED)
  const nested = nestedRouters(text, routers, all)
  let last = { end: 0, router: '', field: '' }
  return all.flatMap((call): EntryDefinition[] => {
    const { names, prefix, handler, line, start, end } = call
    const isNested = names[0] === undefined && /^\)[\s\\]*\.register\($/.test(text.slice(last.end, start))
    const router = names[0] ?? (isNested ? last.router : '')
    // `admin.site.register(ViewLog, ViewLogAdmin)` adds no view set.
    if (router === 'site' || !(/router$/i.test(router) || /View/i.test(handler))) return []
    const above = isNested ? below(TOP, last.field, 'parent') : (nested.get(router) ?? TOP)
    const own = { ...above, field: joinPath(withLookups(above.field, call), prefix) }
    last = { end, router, field: own.field }
    const inside = inPlace.filter((each) => start < each.start && each.end < end)
    const shared = { api: 'http', root: 'ALL', on: nameAt(router, start), view: 'on router' } as const
    return [
      { ...shared, ...own, line, handler },
      ...inside.map((each) => {
        const { field, parentViews } = below(
          own,
          '',
          textIn(text, argumentOf(call, 'basename')) ?? modelOf(handler),
          handler,
        )
        return { ...shared, field: joinPath(field, each.prefix), parentViews, line: each.line, handler: each.handler }
      }),
    ]
  })
}

/** Returns "order" for `views.OrderViewSet`. */
const modelOf = (viewSet: string): string => viewSet.replace(/^.*\.|View(?:[Ss]et)?$/g, '').toLowerCase()

/** Replaces the parameters of rows above, if a registration names them: `parents_query_lookups=['order']` */
function withLookups(path: string, call: Call): string {
  const lookups = argumentOf(call, 'parents_query_lookups')?.match(/\w+/g) ?? []
  let at = 0
  return path.replace(/:\w+_pk(?!\w)/g, (row) => (lookups[at] ? `:parent_lookup_${lookups[at++]}` : row))
}

/** Returns the routes of Wagtail's API, which are the same for all endpoints. */
export function endpoints(text: string): EntryDefinition[] {
  return callsOf(text, ENDPOINTS).flatMap(({ names: [on], args: [name, viewSet], line }) => {
    const field = textIn(text, name)
    if (field === undefined) return []
    return ['', ':pk', 'find'].map((below) => ({
      api: 'http' as const,
      root: 'GET',
      field: joinPath(field, below),
      line,
      on,
      handler: viewSet,
    }))
  })
}
