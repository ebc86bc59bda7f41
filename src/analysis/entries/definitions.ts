import { firstFound } from '../../../common/first-found.ts'
import {
  type EntryDefinition,
  type FunctionRef,
  type Part,
  quoted,
  type TypedName,
  type ViewRoute,
} from '../../packs/contract.ts'
import { appliesTo, ENTRIES, languageOf, VIEW_ROUTES } from '../../packs/registry.ts'
import { joinPath } from '../../packs/shared/http.ts'
import { functionKey } from '../calls/links.ts'
import { namesOf } from '../calls/names.ts'
import { namesIn } from '../calls/names-in-file.ts'
import type { Run } from '../reading/run.ts'
import { mayHold } from '../reading/search.ts'
import { READER_GLOBS } from '../text/source-files.ts'
import { handlerOf } from './handlers.ts'
import type { RoutePaths } from './mounts.ts'

/** "Mutation.createOrder" for GraphQL, and "POST /orders/:id" for all others. */
export const entryKey = ({ api, root, field }: Pick<EntryDefinition, 'api' | 'root' | 'field'>): string =>
  api === 'graphql' ? `${root}.${field}` : `${root} ${field}`

/** Returns the entry points that a text defines, sorted by line. */
export function entryDefsOf(text: string, path: string): EntryDefinition[] {
  const { id } = languageOf(path)
  const found = new Map<string, EntryDefinition>()
  for (const definition of ENTRIES.filter((rule) => appliesTo(rule, id)).flatMap((rule) => rule.find(text, path))) {
    const key = `${definition.line} ${entryKey(definition)}`
    if (!found.has(key)) found.set(key, definition)
  }
  return [...found.values()].sort((a, b) => a.line - b.line)
}

/** A definition whose path is the one that clients request. `parts` are set if a class handles several routes. */
export type WholeDefinition = EntryDefinition & {
  parts?: readonly Part[]
  /** The file in which `handler` has its meaning, if it is another one. */
  handlerFile?: string
  /** The function that handles it, or null for code within the route. By default, it is the one that `handler` names. */
  answers?: FunctionRef | null
  /** Set if the program was run to find the route, so that its path is certain. */
  isRun?: true
}

/** The code in the worktree, or at the base of the change. */
export interface Version {
  name: 'now' | 'before'
  textOf(path: string): string
  typesIn(path: string): readonly TypedName[]
}

export const versionNow = (run: Run): Version => ({
  name: 'now',
  textOf: run.textOf,
  typesIn: (path) => run.known(path, namesIn).types,
})

/** Returns the definitions of a file with the full paths of its routes, and one for each route of a class. */
export function wholeDefinitions(
  run: Run,
  version: Version,
  path: string,
  declared: readonly EntryDefinition[],
  pathsOf: RoutePaths,
): WholeDefinition[] {
  return declared.flatMap((own): WholeDefinition[] => {
    const definition: WholeDefinition = { ...own, ...givenHandler(run, path, own) }
    if (definition.api !== 'http') return [definition]
    const whole = pathsOf(path, definition).map(({ root, field }) => ({
      root,
      field: withLookups(run, version, path, definition, field),
    }))
    const routes = routesOfClass(run, version, definition.handlerFile ?? path, definition)
    // Without such methods, `Plugins.register(app)` registers something else.
    if (routes.length === 0 && definition.view === 'by name') return []
    if (routes.length === 0) return whole.map((route) => ({ ...definition, ...route }))
    const paths = declared.flatMap((each) => (each.handler === definition.handler ? each.field : []))
    return whole.flatMap(({ field }) =>
      routesAt(field, routes, paths).map(({ root, path: below, parts }) => ({
        ...definition,
        root,
        field: joinPath(field, below),
        parts,
      })),
    )
  })
}

/** Finds the handler that a function gets from its caller: `urlpatterns = order_urls(views)`. */
function givenHandler(
  run: Run,
  path: string,
  { on = '', handler = '', handlerParameter }: EntryDefinition,
): Pick<WholeDefinition, 'handler' | 'handlerFile'> | undefined {
  if (handlerParameter === undefined) return undefined
  const call = new RegExp(`(?<![\\w.]|\\bdef\\s+)${quoted(on)}\\(([^()]*)\\)`)
  const others = mayHold(run, { patterns: [on], as: 'words', globs: READER_GLOBS })
  return firstFound([path, ...others], (file) => {
    // Several files may have functions with this name.
    if (file !== path && handlerOf(run, file, on)?.file !== path) return undefined
    const given = call.exec(run.textOf(file))?.[1]?.split(',')[handlerParameter]?.trim() ?? ''
    return /^[\w.]+$/.test(given) ? { handler: handler.replace(/^\w+/, given), handlerFile: file } : undefined
  })
}

/** Replaces the `pk` in `order_pk` by the field with which the view set of orders selects its rows. */
function withLookups(
  run: Run,
  version: Version,
  path: string,
  { parentViews = {} }: EntryDefinition,
  field: string,
): string {
  return Object.entries(parentViews).reduce((known, [name, handler]) => {
    const routes = routesOfClass(run, version, path, { view: 'on router', handler })
    const lookup = firstFound(routes, (route) => /^:(\w+)/.exec(route.path)?.[1])
    return lookup ? known.replace(`:${name}`, `:${name.replace(/pk$/, lookup)}`) : known
  }, field)
}

const parametersIn = (path: string) => Array.from(path.matchAll(/:(\w+)/g), ([, name = '']) => name)

/** A class may have several `paths`, but each of its methods only handles those with its parameters. */
function routesAt(field: string, routes: readonly ViewRoute[], paths: readonly string[]): readonly ViewRoute[] {
  // Without a name, or with an unknown part, the parameters can't be compared.
  if (/[*|]/.test(field)) return routes
  const given = parametersIn(field)
  const known = new Set([...given, ...paths.flatMap(parametersIn)])
  const fitting = routes.filter(({ params }) => {
    // A decorator provides parameters that no path contains, perhaps instead of others.
    if (!params?.needed.every((name) => known.has(name))) return true
    const isAccepted = (name: string) => params.needed.includes(name) || params.optional.includes(name)
    return params.needed.every((name) => given.includes(name)) && given.every(isAccepted)
  })
  // If none fits, the path is incomplete.
  return fitting.length > 0 ? fitting : routes
}

/** Returns no routes if the handler isn't a class, or wasn't found. */
function routesOfClass(
  run: Run,
  version: Version,
  path: string,
  { view, handler = '', line }: Pick<EntryDefinition, 'view' | 'handler'> & Partial<Pick<EntryDefinition, 'line'>>,
): ViewRoute[] {
  if (!view) return []
  return run.findings.keep(`routes ${version.name} ${path} ${JSON.stringify([view, handler, line])}`, () => {
    namesOf(run).see(path)
    const inner = innerClassRoutes(run, version, path, { view, handler })
    if (inner.length > 0) return inner
    const found = handlerOf(run, path, handler)
    if (!found) return []
    const [own, ...bases] = familyOf(run, version, found).map(({ file, fn }) => ({
      file,
      text: version.textOf(file),
      name: fn,
    }))
    if (!own) return []
    const usedAt = own.file === path ? line : undefined
    return VIEW_ROUTES.flatMap((read) => read([{ ...own, usedAt }, ...bases], view))
  })
}

// `views.Order.Items.as_view`
const INNER_CLASS = /^((?:\w+\.)*[A-Z]\w*)\.([A-Z]\w*)(?:\.as_view)?$/

/** Returns the routes of a class in another one. */
function innerClassRoutes(
  run: Run,
  version: Version,
  path: string,
  { view, handler }: Required<Pick<EntryDefinition, 'view' | 'handler'>>,
): ViewRoute[] {
  const [, outer, inner] = INNER_CLASS.exec(handler) ?? []
  const found = outer && handlerOf(run, path, outer)
  if (!found) return []
  const source = { file: found.file, text: version.textOf(found.file), name: `${found.fn}.${inner}` }
  return VIEW_ROUTES.flatMap((read) => read([source], view))
}

const MOST_CLASSES = 40

/** Returns a class, followed by those that it extends. */
function familyOf(run: Run, { typesIn }: Version, ref: FunctionRef): FunctionRef[] {
  const family = new Map([[functionKey(ref), ref]])
  for (const { file, fn } of family.values())
    for (const [name, type] of typesIn(file)) {
      const base = name === fn && family.size < MOST_CLASSES ? handlerOf(run, file, type) : undefined
      if (base && !family.has(functionKey(base))) family.set(functionKey(base), base)
    }
  return [...family.values()]
}
