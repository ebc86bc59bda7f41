import { firstFound } from '../../../../common/first-found.ts'
import {
  type ClassSource,
  type EntryDefinition,
  type Part,
  type PathParameters,
  quoted,
  type ViewRoute,
} from '../../contract.ts'
import { argumentOf, callsOf } from '../calls.ts'
import { classesOf, innerClass, type PythonClass } from '../classes.ts'
import { routesByName } from './flask-classful.ts'
import { patternPath } from './paths.ts'
import { usualMethods } from './usual-methods.ts'

interface Action {
  name: string
  root: string
  /** Matches the base classes that provide the action. */
  base: RegExp
  /** The other methods that the action calls. */
  calls?: readonly string[]
  /** For a single row instead of all. */
  one?: true
}

const ACTIONS: readonly Action[] = [
  { name: 'list', root: 'GET', base: /List(?:Model|Create|API)|ReadOnlyModelViewSet/ },
  { name: 'create', root: 'POST', base: /Create(?:Model|API)/, calls: ['perform_create'] },
  { name: 'retrieve', root: 'GET', base: /Retrieve(?:Model|Update|Destroy|API)|ReadOnlyModelViewSet/, one: true },
  { name: 'update', root: 'PUT', base: /(?<!Bulk)Update(?:Model|Destroy|API)/, calls: ['perform_update'], one: true },
  {
    name: 'partial_update',
    root: 'PATCH',
    base: /(?<!Bulk)Update(?:Model|Destroy|API)/,
    calls: ['update', 'perform_update'],
    one: true,
  },
  { name: 'destroy', root: 'DELETE', base: /(?<!Bulk)Destroy(?:Model|API)/, calls: ['perform_destroy'], one: true },
]
/** The actions for several rows at once, in classes of djangorestframework-bulk. */
const BULK_ACTIONS: readonly Action[] = [
  { name: 'bulk_update', root: 'PUT', base: /\bBulk(?:Update)?Model/, calls: ['perform_bulk_update'] },
  {
    name: 'partial_bulk_update',
    root: 'PATCH',
    base: /\bBulk(?:Update)?Model/,
    calls: ['bulk_update', 'perform_bulk_update'],
  },
  { name: 'bulk_destroy', root: 'DELETE', base: /\bBulk(?:Destroy)?Model/, calls: ['perform_bulk_destroy'] },
]
/** The methods that select the rows for an action. Creating a row needs none. */
const ROWS = ['get_queryset', 'filter_queryset', 'paginate_queryset']
const ROW = ['get_object', 'get_queryset', 'filter_queryset']
const methodsFor = ({ name, root, calls = [], one }: Action) => [
  name,
  ...calls,
  ...(root === 'POST' ? [] : one ? ROW : ROWS),
]
const READS_ROWS = /\b(?:get_queryset|filter_queryset|get_object|self\.queryset)\b/

// The framework calls these methods for every route. Others only matter to the routes that call them.
const FOR_ALL =
  /^(?:get_(?:serializer\w*|permissions|authenticators|throttles|parsers|renderers|context\w*)|check_\w+|initial\w*|dispatch|setup|finalize_response|handle_exception)$/

const ALL_ACTIONS = /(?<!ReadOnly)ModelViewSet\b/
/** The methods that a class for WebSockets may have. */
const MESSAGES = ['open', 'on_connect', 'on_message', 'on_receive', 'on_close', 'on_disconnect']
const VERBS = ['get', 'post', 'put', 'patch', 'delete']
// Older versions have a decorator for each kind: `@detail_route(methods=['post'])`
const ACTION = /^[ \t]+@(?:\w+\.)*(action|detail_route|list_route)\(/gm
const LOOKUPS = [/^[ \t]+lookup_url_kwarg\s*=\s*['"](\w+)['"]/m, /^[ \t]+lookup_field\s*=\s*['"](\w+)['"]/m]
const METHOD = /^(?: {4}|\t)(?:async\s+)?def\s+(\w+)\(/
const DECORATOR = /^(?: {4}|\t)@/
// Code at the level of the methods, except for decorators and closing brackets.
const STATEMENT = /^(?: {4}|\t)[^\s@)\]}#]/

type SourceClass = PythonClass & Pick<Part, 'file'>

/** Includes the decorators. */
interface Method extends Part {
  name: string
  text: string
  params?: PathParameters
}

interface Answer extends Pick<ViewRoute, 'root' | 'path'> {
  /** The names of the methods that answer, in the class or in a library. */
  by: readonly string[]
  params?: PathParameters
}

const ALLOWED = /^[ \t]+http_method_names\s*=\s*[[(]([^\])]*)/m

/** Whether a handler is a class, or a view that is made of one: `order_list = OrderList.as_view()`. */
const isClassView = ({ text, name }: ClassSource): boolean =>
  /^[A-Z]/.test(name) ||
  new RegExp(`^(?:class\\s+${quoted(name)}\\b|${quoted(name)}\\s*=.*\\.as_view\\()`, 'm').test(text)

/** Returns paths below that of the class. If `view` is a list, it has HTTP methods with their methods in the class. */
export function viewRoutes(sources: readonly ClassSource[], view: NonNullable<EntryDefinition['view']>): ViewRoute[] {
  if (!sources[0] || !isClassView(sources[0])) return []
  const family = sources.flatMap((source): SourceClass[] => {
    const found = classOf(source)
    return found ? [{ ...found, file: source.file }] : []
  })
  const allowed = firstFound(family, ({ body }) => ALLOWED.exec(body)?.[1])
    ?.toUpperCase()
    .match(/\w+/g)
  const bases = libraryBases(family)
  const usual = view === 'itself' ? usualMethods(bases, sources.map(({ text }) => text).join('\n')) : []
  if (usual.length > 1) {
    // Such a view is a single route, because its methods work together.
    const root = usual.filter((method) => !allowed || allowed.includes(method)).join('/') || 'ALL'
    return [{ root, path: '', parts: family.map(wholeClass) }]
  }
  const methods = family.flatMap(methodsOf)
  const answers = answersOf(family, methods, { view, bases, usual })
    .filter(({ root }) => !allowed || allowed.includes(root))
    .filter(({ root, path }, at, all) => all.findIndex((each) => each.root === root && each.path === path) === at)
  const actions = new Set(answers.flatMap(({ by }) => by[0] ?? []))
  const common: ClassPart[] = [
    ...family.flatMap((each) => besides(each, methods).flatMap((part) => partsByAction(each, part, actions))),
    ...methods.filter(({ name }) => FOR_ALL.test(name)),
  ]
  return answers.map(({ root, path, by, params }) => {
    const own = methodsBehind(by, methods)
    // `get` may call `list`.
    const isFor = (action: string) => action === by[0] || (by[0] === 'get' && by.includes(action))
    const selectsRows = by.includes('get_queryset') || own.some(({ text }) => READS_ROWS.test(text))
    const shared = common.filter(({ action, selects }) => (selects ? selectsRows : !action || isFor(action)))
    const parts = [...own, ...shared].map(({ file, start, end }) => ({ file, start, end }))
    return { root, path, parts, ...(params && { params }) }
  })
}

/** Returns the class that a line means: the one that it decorates, or otherwise the last one above. */
function classOf({ text, name, usedAt = 0 }: ClassSource): PythonClass | undefined {
  const [outer, inner] = name.split('.')
  if (inner) {
    const found = classesOf(text).find((each) => each.name === outer)
    return found && innerClass(found, inner)
  }
  const [first, ...others] = classesOf(text).filter((each) => each.name === name)
  if (!first || others.length === 0) return first
  const isDecorator = /^\s*@/.test(text.split('\n')[usedAt - 1] ?? '')
  const all = [first, ...others]
  return (isDecorator ? all.find(({ line }) => line > usedAt) : all.findLast(({ line }) => line < usedAt)) ?? first
}

/** Returns the base classes from libraries. The others are in the family, whatever their names suggest. */
function libraryBases(family: readonly SourceClass[]): string {
  const names = new Set(family.map(({ name }) => name))
  const basesOf = ({ name, bases }: SourceClass) =>
    bases.split(',').flatMap((base) => (base.trim() === name || !names.has(base.trim()) ? base : []))
  return family.flatMap(basesOf).join()
}

/** Returns the methods of an answer. One that doesn't call the method that it overrides replaces all that this does. */
function methodsBehind([action = '', ...others]: readonly string[], methods: readonly Method[]): Method[] {
  const overrides = methods.filter(({ name }) => name === action)
  const last = overrides.findIndex(({ text }) => !/\bsuper\(/.test(text))
  const used = last === -1 ? overrides : overrides.slice(0, last + 1)
  const isCalled = (name: string) => used.some(({ text }) => text.includes(`.${name}(`))
  const readsRows = [...used, ...methods.filter(({ name }) => isCalled(name))].some(({ text }) => READS_ROWS.test(text))
  // `get` may call `list`, which then calls the others.
  const isWhole = last === -1 || ACTIONS.some(({ name }) => isCalled(name))
  const called = isWhole ? others : [...others, ...ROWS].filter(isCalled)
  const names = new Set([...called, ...(readsRows ? ROW : [])])
  return methods.filter((method) => used.includes(method) || names.has(method.name))
}

function answersOf(
  family: readonly SourceClass[],
  methods: readonly Method[],
  { view, bases, usual }: { view: NonNullable<EntryDefinition['view']>; bases: string; usual: readonly string[] },
): Answer[] {
  const has = (name: string) => methods.some((method) => method.name === name)
  if (view === 'on router') {
    const lookup = firstFound(LOOKUPS, (form) => firstFound(family, ({ body }) => form.exec(body)?.[1]))
    const row = `:${lookup ?? 'pk'}`
    const standard = ACTIONS.flatMap((action): Answer[] => {
      const isThere = has(action.name) || ALL_ACTIONS.test(bases) || action.base.test(bases)
      return isThere ? [{ root: action.root, path: action.one ? row : '', by: methodsFor(action) }] : []
    })
    const bulk = BULK_ACTIONS.filter(({ base }) => base.test(bases))
    return [
      ...standard,
      ...bulk.map((action) => ({ root: action.root, path: '', by: methodsFor(action) })),
      ...family.flatMap((each) => ownActions(each, row, methods)),
    ]
  }
  if (view === 'by name') return routesByName(family, methods)
  const byVerb = (verb: string): Answer[] => {
    const root = verb.toUpperCase()
    const actions = ACTIONS.filter((action) => action.root === root)
    // `on_get` in Falcon
    const own = methods.find(({ name }) => name === verb || name === `on_${verb}`)
    const isThere = own || actions.some(({ base }) => base.test(bases)) || usual.includes(root)
    return isThere
      ? [{ root, path: '', by: [own?.name ?? verb, ...actions.flatMap(methodsFor)], params: own?.params }]
      : []
  }
  if (view !== 'itself')
    return view.flatMap(([verb, name]) => {
      if (VERBS.includes(name)) return byVerb(name)
      const action = ACTIONS.find((each) => each.name === name)
      return [{ root: verb.toUpperCase(), path: '', by: action ? methodsFor(action) : [name] }]
    })
  const found = VERBS.flatMap(byVerb)
  return found.length === 0 && /WebSocket/.test(bases) ? [{ root: 'WS', path: '', by: MESSAGES }] : found
}

/** Finds methods with `@action(detail=True, methods=['post'])`. */
function ownActions(found: SourceClass, row: string, methods: readonly Method[]): Answer[] {
  return callsOf(found.body, ACTION).flatMap((call) => {
    const by = methodAt(found, call.line, methods)
    // Without the decorator, a method that overrides an action isn't one.
    if (by && methods.find(({ name }) => name === by.name) !== by) return []
    const [, written = by?.name ?? ''] = /^r?['"](.*)['"]$/.exec(argumentOf(call, 'url_path') ?? '') ?? []
    const path = patternPath(written)
    const isOfRow = call.names[0] === 'detail_route' || argumentOf(call, 'detail', 1)?.startsWith('True')
    const roots = argumentOf(call, 'methods', 0)?.toUpperCase().match(/\w+/g) ?? ['GET']
    const answerOf = (root: string, method: Method | undefined): Answer => ({
      root,
      path: isOfRow ? `${row}/${path}` : path,
      by: method ? [method.name] : [],
    })
    const answers = roots.map((root) => answerOf(root, by))
    // `@notes.mapping.delete` above another method
    const others = methodsOfMapping(found, by, methods).map(([root, other]) => answerOf(root, other))
    return [...answers, ...others]
  })
}

/** `line` is counted from the start of the class. */
function methodAt(found: SourceClass, line: number, methods: readonly Method[]): Method | undefined {
  const at = found.line + line - 1
  return methods.find(({ file, start, end }) => file === found.file && start <= at && at < end)
}

/** Finds the methods for the path of an action that handle other HTTP methods. */
function methodsOfMapping(found: SourceClass, by: Method | undefined, methods: readonly Method[]) {
  const forms = by ? found.body.matchAll(new RegExp(`^[ \\t]+@${by.name}\\.mapping\\.(\\w+)`, 'gm')) : []
  return Array.from(forms, ({ 1: root = '', index }) => {
    const line = found.body.slice(0, index).split('\n').length
    return [root.toUpperCase(), methodAt(found, line, methods)] as const
  })
}

/** `body` may also contain code after the class. */
function linesOf({ body }: PythonClass): string[] {
  const lines = body.trimEnd().split('\n')
  const next = lines.findIndex((line, at) => at > 0 && /^[^\s)\]}#]/.test(line))
  return next === -1 ? lines : lines.slice(0, next)
}

const wholeClass = (found: SourceClass): Part => ({
  file: found.file,
  start: found.line,
  end: found.line + linesOf(found).length,
})

function methodsOf(found: SourceClass): Method[] {
  const methods: Method[] = []
  const [lines, first] = [linesOf(found), found.line]
  let decorators: number | undefined
  for (const [at, line] of lines.entries()) {
    const [, name] = METHOD.exec(line) ?? []
    if (name) {
      const start = first + (decorators ?? at)
      const last = methods.at(-1)
      if (last) last.end = start
      methods.push({ name, file: found.file, start, end: first + lines.length, text: '' })
    }
    if (DECORATOR.test(line)) decorators ??= at
    else if (STATEMENT.test(line)) decorators = undefined
  }
  for (const method of methods) {
    method.text = lines.slice(method.start - first, method.end - first).join('\n')
    if (VERBS.includes(method.name)) method.params = pathParameters(method.text)
  }
  return methods
}

const SIGNATURE = /^\s*(?:async\s+)?def\s+\w+\(\s*self\s*,?\s*(?:(?:_|_?req(?:uest)?)\b[^,()]*,?)?([^()[\]*#]*)\)/m

/** Returns undefined for methods that accept any parameters, or that are hard to read. */
function pathParameters(text: string): PathParameters | undefined {
  const [, list] = SIGNATURE.exec(text) ?? []
  if (list === undefined) return undefined
  const all = list.split(',').filter((each) => each.trim())
  const namesOf = (params: readonly string[]) => params.map((each) => /\w+/.exec(each)?.[0] ?? '')
  return {
    needed: namesOf(all.filter((each) => !each.includes('='))),
    optional: namesOf(all.filter((each) => each.includes('='))),
  }
}

// A new one in the list of base classes adds a route, but doesn't affect the others.
const ACTION_MIXIN = /\b(?:List|Create|Retrieve|Update|Destroy)ModelMixin\b/

/** Returns the lines of a class outside of its methods, which affect all routes. */
function besides(found: SourceClass, methods: readonly Method[]): Part[] {
  const last = found.line + linesOf(found).length
  const own = methods.filter(({ file, start }) => file === found.file && found.line <= start && start < last)
  const header = ACTION_MIXIN.test(found.bases) ? found.bases.split('\n').length : 0
  const starts = [found.line + header, ...own.map(({ end }) => end)]
  const ends = [...own.map(({ start }) => start), last]
  return starts.flatMap((start, at) => (start < ends[at]! ? { file: found.file, start, end: ends[at]! } : []))
}

interface ClassPart extends Part {
  /** Set if it only affects this one. */
  action?: string
  /** Set if it only affects routes that select rows. */
  selects?: true
}

const SELECTS = 'queryset|filter\\w*|search_fields|ordering\\w*'
// `pagination_class = Pages`, or an entry of `scopes = {"list": "orders:read", "create": "orders:write"}`
const OF_ACTION = new RegExp(`^([ \\t]+)(?:(pagination_class)\\s*=|(${SELECTS})\\s*=|['"](\\w+)['"]\\s*:)`)

const continues = (line: string, indent: string) =>
  line.startsWith(indent) && /^[\s)\]}]/.test(line.slice(indent.length))

/** Separates the lines that only affect some actions. */
function partsByAction(found: SourceClass, { file, start, end }: Part, actions: ReadonlySet<string>): ClassPart[] {
  const lines = found.body.split('\n')
  const textAt = (line: number) => lines[line - found.line] ?? ''
  const parts: ClassPart[] = []
  let rest = start
  for (let line = start; line < end; line++) {
    const [, indent = '', pages, selects, key = ''] = OF_ACTION.exec(textAt(line)) ?? []
    if (!pages && !selects && !actions.has(key)) continue
    let last = line
    while (last + 1 < end && continues(textAt(last + 1), indent)) last++
    if (rest < line) parts.push({ file, start: rest, end: line })
    parts.push({ file, start: line, end: last + 1, ...(selects ? { selects: true } : { action: key || 'list' }) })
    line = last
    rest = last + 1
  }
  return rest < end ? [...parts, { file, start: rest, end }] : parts
}
