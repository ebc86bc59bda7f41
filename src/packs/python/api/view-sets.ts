import { firstFound } from '../../../../common/first-found.ts'
import type { EntryDefinition, ViewRoute } from '../../contract.ts'
import { argumentOf, callsOf } from '../calls.ts'
import { classesOf, type PythonClass } from '../classes.ts'

/** `base` matches the base classes that provide the action; `one`: for a single row instead of all. */
const ACTIONS: readonly { name: string; root: string; base: RegExp; one?: true }[] = [
  { name: 'list', root: 'GET', base: /List(?:Model|Create|API)|ReadOnlyModelViewSet/ },
  { name: 'create', root: 'POST', base: /Create(?:Model|API)/ },
  { name: 'retrieve', root: 'GET', base: /Retrieve(?:Model|Update|Destroy|API)|ReadOnlyModelViewSet/, one: true },
  { name: 'update', root: 'PUT', base: /Update(?:Model|Destroy|API)/, one: true },
  { name: 'partial_update', root: 'PATCH', base: /Update(?:Model|Destroy|API)/, one: true },
  { name: 'destroy', root: 'DELETE', base: /Destroy(?:Model|API)/, one: true },
]
const ALL_ACTIONS = /(?<!ReadOnly)ModelViewSet\b/
const VERBS = ['get', 'post', 'put', 'patch', 'delete']

const ACTION = /^[ \t]+@(?:\w+\.)*(action)\(/gm
const LOOKUP = /^[ \t]+lookup_(?:url_kwarg|field)\s*=\s*['"](\w+)['"]/m
const METHOD = /^(?: {4}|\t)(?:async\s+)?def\s+(\w+)\(/
const DECORATOR = /^(?: {4}|\t)@/
// Code at the level of the methods, except for decorators and closing brackets.
const STATEMENT = /^(?: {4}|\t)[^\s@)\]}#]/

/** Includes the decorators. `end` is the line after the method. */
interface Method {
  name: string
  start: number
  end: number
}

/** `by` is missing if the method is inherited from another file. */
interface Answer extends Pick<ViewRoute, 'root' | 'path'> {
  by?: Method
}

/** Returns paths below that of the class. If `view` is a list, it has HTTP methods with their methods in the class. */
export function viewRoutes(text: string, name: string, view: NonNullable<EntryDefinition['view']>): ViewRoute[] {
  const family = familyOf(classesOf(text), name)
  const [found] = family
  if (!found) return []
  const methods = family
    .flatMap(methodsOf)
    .filter((method, at, all) => all.findIndex((each) => each.name === method.name) === at)
  const answers = answersOf(family, methods, view)
  const answering = methods.filter((method) => answers.some(({ by }) => by === method))
  const common = family.flatMap((each) => besides(each, answering))
  return answers.map(({ root, path, by }) => ({ root, path, parts: by ? [[by.start, by.end], ...common] : common }))
}

/** Returns a class, and the classes of its file that it extends. */
function familyOf(classes: readonly PythonClass[], name: string): PythonClass[] {
  const found = classes.filter((each) => each.name === name).slice(0, 1)
  for (const { bases } of found)
    for (const base of bases.match(/\w+/g) ?? [])
      found.push(...classes.filter((each) => each.name === base && !found.includes(each)))
  return found
}

function answersOf(
  family: readonly PythonClass[],
  methods: readonly Method[],
  view: NonNullable<EntryDefinition['view']>,
): Answer[] {
  const named = (name: string) => methods.find((method) => method.name === name)
  const bases = family.map((each) => each.bases).join()
  if (view === 'on router') {
    const row = `:${firstFound(family, ({ body }) => LOOKUP.exec(body)?.[1]) ?? 'pk'}`
    return [...standardRoutes(bases, row, named), ...family.flatMap((each) => ownActions(each, row, methods))]
  }
  if (view !== 'itself') return view.map(([verb, name]) => ({ root: verb.toUpperCase(), path: '', by: named(name) }))
  const own = VERBS.flatMap((verb) => (named(verb) ? { root: verb.toUpperCase(), path: '', by: named(verb) } : []))
  const inherited = ACTIONS.filter(({ base }) => base.test(bases)).map(({ root }) => root)
  const others = [...new Set(inherited)].filter((root) => !own.some((answer) => answer.root === root))
  return [...own, ...others.map((root) => ({ root, path: '' }))]
}

function standardRoutes(bases: string, row: string, named: (name: string) => Method | undefined): Answer[] {
  return ACTIONS.flatMap(({ name, root, base, one }) => {
    const isInherited = ALL_ACTIONS.test(bases) || base.test(bases)
    const by = named(name) ?? (isInherited && name === 'partial_update' ? named('update') : undefined)
    return by || isInherited ? { root, path: one ? row : '', by } : []
  })
}

/** Finds methods with `@action(detail=True, methods=['post'])`. */
function ownActions(found: PythonClass, row: string, methods: readonly Method[]): Answer[] {
  return callsOf(found.body, ACTION).flatMap((call) => {
    const line = found.line + call.line - 1
    const by = methods.find(({ start, end }) => start <= line && line < end)
    const [, written = by?.name ?? ''] = /^r?['"](.*)['"]$/.exec(argumentOf(call, 'url_path') ?? '') ?? []
    const path = written.replace(/\(\?P<(\w+)>(?:[^()]|\([^()]*\))*\)/g, ':$1')
    const isOfRow = argumentOf(call, 'detail', 1)?.startsWith('True')
    const roots = argumentOf(call, 'methods', 0)?.toUpperCase().match(/\w+/g) ?? ['GET']
    const answers = roots.map((root): Answer => ({ root, path: isOfRow ? `${row}/${path}` : path, by }))
    // `@notes.mapping.delete` above another method
    const others = methodsOfMapping(found, by, methods).map(([root, other]) => ({ ...answers[0]!, root, by: other }))
    return [...answers, ...others]
  })
}

/** Finds the methods for the path of an action that handle other HTTP methods. */
function methodsOfMapping({ body, line: first }: PythonClass, by: Method | undefined, methods: readonly Method[]) {
  const forms = by ? body.matchAll(new RegExp(`^[ \\t]+@${by.name}\\.mapping\\.(\\w+)`, 'gm')) : []
  return Array.from(forms, ({ 1: root = '', index }) => {
    const line = first + body.slice(0, index).split('\n').length - 1
    return [root.toUpperCase(), methods.find(({ start, end }) => start <= line && line < end)] as const
  })
}

/** `body` may also contain code after the class. */
function linesOf({ body }: PythonClass): string[] {
  const lines = body.trimEnd().split('\n')
  const next = lines.findIndex((line, at) => at > 0 && /^[^\s)\]}#]/.test(line))
  return next === -1 ? lines : lines.slice(0, next)
}

function methodsOf(found: PythonClass): Method[] {
  const methods: Method[] = []
  const [lines, first] = [linesOf(found), found.line]
  let decorators: number | undefined
  for (const [at, line] of lines.entries()) {
    const [, name] = METHOD.exec(line) ?? []
    if (name) {
      const start = first + (decorators ?? at)
      const last = methods.at(-1)
      if (last) last.end = start
      methods.push({ name, start, end: first + lines.length })
    }
    if (DECORATOR.test(line)) decorators ??= at
    else if (STATEMENT.test(line)) decorators = undefined
  }
  return methods
}

/** Returns the lines that affect all routes, such as `get_queryset`. */
function besides(found: PythonClass, methods: readonly Method[]): [start: number, end: number][] {
  const last = found.line + linesOf(found).length
  const own = methods.filter(({ start }) => found.line <= start && start < last)
  const starts = [found.line, ...own.map(({ end }) => end)]
  const ends = [...own.map(({ start }) => start), last]
  return starts.flatMap((start, at): [number, number][] => (start < ends[at]! ? [[start, ends[at]!]] : []))
}
