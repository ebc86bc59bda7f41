import type { MountPrefix } from '../../contract.ts'
import { codeOf } from '../../shared/code.ts'
import { joinPath } from '../../shared/http.ts'
import { argumentOf, type Call, callsOf, textIn } from '../calls.ts'
import { expanded, functionsIn } from '../functions.ts'
import { unrolled } from '../loops.ts'
import { modelTable } from './model-views.ts'
import { patternPath } from './paths.ts'

/** An entry of Django's URL tables. */
export interface Row extends Pick<Call, 'line'> {
  path: string
  /** The combined path of the entries around it. */
  under: string
  /** The variable with its table. */
  on?: string
  target: string
}

// Lists may also contain calls of the application's own functions, such as `optional_slash_path(`.
const PATHS = /\b(\w+_)?(?:path|url)\(/g
// `urlpatterns = [`, `urlpatterns += i18n_patterns(`, `api_urls = order_urls + [`, `urlpatterns.append(`
const LISTS = /^[ \t]*(\w+)(?:\s*(?::[^=\n]*)?\+?=\s*(?:[\w.]+\s*\+\s*)*(?:([\w.]*)\(|\[)|\.(?:append|extend)\()/gm
// `*router.urls`, `*order_urls` in a list
const SPREAD = /\*(\w+(?:\.urls)?)(?=\s*[,\]])/g
// `include([path('orders', list)])`, `include([*order_urls])`
const CONTAINS_ROWS = /(?:path|url)\(|\*\w/
// `return [`, `return include([`
const RETURNED = /\breturn\s+(?:include\()?\[/g
// `urls = [`, then `return urls`
const LOCAL = /^[ \t]+(\w+)[ \t]*=[ \t]*\[/gm
const LONGEST_RETURN = 100
// `order_list = OrderViewSet.as_view({'get': 'list'})`
const VIEWS = /^(\w+)\s*=\s*([\w.]+\.as_view)\(/gm
// `import shop.orders.urls`, then `include(shop.orders.urls)`
const MODULES = /^[ \t]*import\s+([\w.]+\.urls)[ \t]*$/gm

export function rowsOf(text: string): Row[] {
  const functions = returnedLists(text)
  const { lists, earlier } = distinctLists(text, [...callsOf(text, LISTS), ...functions])
  const targetOf = targetsIn(text, functions)
  const pathOf = (call: Call) => textIn(text, argumentOf(call, 'route|regex', 0))
  // A helper function may get the start of a path.
  const isWhole = (path = '|') => !path.includes('|')
  const all = unrolled(text, callsOf(text, PATHS)).flatMap((call) =>
    isWhole(pathOf(call)) ? call : expanded(text, [call]),
  )
  const calls = all.flatMap((call) => {
    const path = pathOf(call)
    const target = argumentOf(call, 'view', 1)
    const isEntry = /^(?:re_)?$/.test(call.names[0] ?? '') || lists.some((list) => isWithin(call, list))
    return path !== undefined && target && isEntry ? [{ ...call, path, target: earlier(call, targetOf(target)) }] : []
  })
  const spread = callsOf(text, SPREAD).flatMap(({ names: [name = ''], ...found }) => {
    // Otherwise the last entry would end with its list.
    const end = found.end - 1
    const isInList = lists.some((list) => isWithin({ ...found, end }, list))
    return isInList ? [{ ...found, end, path: '', target: included(name) }] : []
  })
  const groups = calls.filter(({ target }) => CONTAINS_ROWS.test(target))
  const rows = [...calls, ...spread].map(({ line, start, end, path, target }): Row => {
    const isAround = (other: Call) => isWithin({ start, end }, other)
    const under = joinPath(...groups.filter(isAround).map((other) => patternPath(other.path)))
    return { line, path, under, on: lists.findLast(isAround)?.names[0], target }
  })
  return [...rows, ...addedTables(text, lists, new Set(rows.flatMap(({ on }) => on ?? [])))]
}

/** Returns the lists of functions: `def pages(view): return [`. */
function returnedLists(text: string): Call[] {
  const { bare } = codeOf(text, 'python')
  const later = callsOf(text, LOCAL).filter(({ names: [name = ''], end }) =>
    new RegExp(`^[\\])]\\s*return[ \\t]+${name}[ \\t]*$`, 'm').test(bare.slice(end, end + LONGEST_RETURN)),
  )
  return [...callsOf(text, RETURNED), ...later].flatMap((list) => {
    const { name } = functionsIn(text).findLast(({ contains }) => contains(list.start)) ?? {}
    return name ? { ...list, names: [name] } : []
  })
}

/**
 * A list may replace one that it includes: `order_urls = [path('orders/', include(order_urls))]`. Then the earlier one
 * gets another name, and `earlier` returns what an entry includes with this name.
 */
function distinctLists(text: string, lists: readonly Call[]) {
  const { bare } = codeOf(text, 'python')
  const includesOwn = ({ names: [name = ''], start, end }: Call) =>
    new RegExp(`\\binclude\\([(\\s]*${name}\\s*[,)]`).test(bare.slice(start, end))
  const again = bare.includes('include(') ? lists.find(includesOwn) : undefined
  const [name = ''] = again?.names ?? []
  const isEarlier = (list: Call) => !!again && list.names[0] === name && list.start < again.start
  return {
    lists: lists.map((list) => (isEarlier(list) ? { ...list, names: [`${name}_before`] } : list)),
    earlier: (call: Call, target: string) =>
      again && isWithin(call, again)
        ? target.replace(new RegExp(`(?<=^include\\([(\\s]*)${name}\\b`), '$&_before')
        : target,
  }
}

const isWithin = (inner: Pick<Call, 'start' | 'end'>, outer: Call) => outer.start < inner.start && inner.end < outer.end

/** Returns a function that replaces the names of views, modules and functions with what they stand for. */
function targetsIn(text: string, functions: readonly Call[]): (written: string) => string {
  const tables = new Set(functions.map(({ names: [name] }) => name))
  const modules = new Set(Array.from(text.matchAll(MODULES), ([, module]) => module))
  const views = new Map(
    callsOf(text, VIEWS).map(({ names: [name = '', view], args }) => [name, `${view}(${args.join(', ')})`]),
  )
  return (written) => {
    const [, name] = /^(?:include\(\s*)?([\w.]+)/.exec(written) ?? []
    if (modules.has(name)) return `include('${name}')`
    return tables.has(name) ? `include(${name})` : (views.get(written) ?? written)
  }
}

// `urlpatterns += router.urls + order_urls`, `api_urls = order_urls + [`
const SUMS = /^[ \t]*(\w+)\s*\+?=\s*(?=[\w.]+[ \t]*(?:\+|$))((?:[\w.]+\s*\+\s*)*(?:[\w.]+[ \t]*$)?)/gm
// `urlpatterns.extend(order_urls)`
const EXTENDED = /^[ \t]*(\w+)\.extend\(([\w.]+)\)/gm
// `] + order_urls`
const ADDED = /^[\])]((?:\s*\+\s*[\w.]+(?![\w.(]))+)/
const NAMED_AS_TABLE = /(?:urls|patterns)$/i
const INCLUDED_NAME = /\binclude\(\(?(\w+)/g
// Django's functions return the table that they are given.
const OF_DJANGO = /\b(?:i18n|format_suffix)_patterns$/

/** Finds the tables that are added to others. `known` are those with entries. */
function addedTables(text: string, lists: readonly Call[], known: ReadonlySet<string>): Row[] {
  const { bare } = codeOf(text, 'python')
  const others = new Set(Array.from(bare.matchAll(INCLUDED_NAME), ([, name]) => name))
  const isTable = (name: string) => known.has(name) || NAMED_AS_TABLE.test(name) || others.has(name)
  const sums = [
    ...[...callsOf(text, SUMS), ...callsOf(text, EXTENDED)].map(({ names: [on = '', tables = ''], line }) => ({
      on,
      tables,
      line,
    })),
    ...lists.map(({ names: [on = ''], line, end }) => ({ on, tables: ADDED.exec(bare.slice(end))?.[1] ?? '', line })),
    // `urlpatterns = order_urls(views)`
    ...lists.flatMap(({ names: [on = '', made = ''], line }) =>
      OF_DJANGO.test(made) ? [] : { on, tables: made, line },
    ),
  ]
  return sums.flatMap(({ on, tables, line }) =>
    isTable(on)
      ? (tables.match(/[\w.]+/g) ?? [])
          .filter(isTable)
          .map((name) => ({ line, path: '', under: '/', on, target: included(name) }))
      : [],
  )
}

const included = (name: string) => (name.endsWith('.urls') ? name : `include(${name})`)

// `include('shop.urls')`, `include((shop_urls, 'shop'))`, `include(api.router.urls)`
const INCLUDED = /^include\(\s*\(*\s*(?:f?['"]([\w.]+)['"]|(\w+)(?:\.(?!urls\b)(\w+))?(?:\.urls)?\s*[,)])/
// `router.urls`, `api_urls`
const TABLE_GIVEN = /^(?:(\w+)\.urls|(\w+_urls))$/
const IN_PLACE = /^include\(\s*\(?\s*\[/

/** Returns undefined for a view, and for a table that is written in place. */
export function tableOf(target: string): Pick<MountPrefix, 'name' | 'module' | 'member'> | undefined {
  if (IN_PLACE.test(target)) return undefined
  const models = target.includes('get_model_urls(') ? modelTable(target) : undefined
  if (models) return { name: models }
  const [, router, table] = TABLE_GIVEN.exec(target) ?? []
  const [, module, name = router ?? table, member] = INCLUDED.exec(target) ?? []
  if (module) return { module }
  return name === undefined ? undefined : { name, ...(member && { member }) }
}
