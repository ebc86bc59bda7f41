import { firstFound } from '../../../../common/first-found.ts'
import { isMethod } from '../../program/added-routes.ts'
import type { Given, Interpreter } from '../../program/language.ts'
import { type ClassValue, Library, List, Thing, type Value } from '../../program/values.ts'
import { valueGiven } from './arguments.ts'
import { patternPath } from './paths.ts'

/** A path that a router of Django REST framework adds for each view set. */
export interface RouterPath {
  path: string
  /** The actions of the view set by HTTP method. */
  actions: readonly (readonly [method: string, action: string])[]
  /** Set if the path is for methods with the decorator `@action`, whose own path replaces `{url_path}`. */
  isForDecorated?: true
  /** Whether these methods are for a single row. */
  isOfRow: boolean
}

/** Each view set gets all paths of its router. */
const MOST_PATHS = 40

export const usualPaths = (row: string): readonly RouterPath[] => [
  {
    path: '',
    actions: [
      ['GET', 'list'],
      ['POST', 'create'],
      ['PUT', 'bulk_update'],
      ['PATCH', 'partial_bulk_update'],
      ['DELETE', 'bulk_destroy'],
    ],
    isOfRow: false,
  },
  {
    path: row,
    actions: [
      ['GET', 'retrieve'],
      ['PUT', 'update'],
      ['PATCH', 'partial_update'],
      ['DELETE', 'destroy'],
    ],
    isOfRow: true,
  },
  { path: '{url_path}', actions: [], isForDecorated: true, isOfRow: false },
  { path: `${row}/{url_path}`, actions: [], isForDecorated: true, isOfRow: true },
]

/**
 * Returns the paths that the class of a router or one of its bases declares; undefined if it only has the usual ones:
 * `routes = [Route(url='^{prefix}/{lookup}/edit/$', mapping={'post': 'update'}, …)]`
 */
export function pathsOfRouter(
  run: Interpreter,
  family: readonly ClassValue[],
  row: string,
): readonly RouterPath[] | undefined {
  const routes = run.force(firstFound(family, (each) => each.ownValue('routes')) ?? null)
  if (!(routes instanceof List) || routes.items.length > MOST_PATHS) return undefined
  const paths = routes.items.flatMap((item) => routerPath(run, item, row) ?? [])
  return paths.length > 0 && paths.length === routes.items.length ? paths : undefined
}

function routerPath(run: Interpreter, value: Value, row: string): RouterPath | undefined {
  const route = run.force(value)
  const { callee, given } = (route instanceof Thing && route.madeBy) || {}
  if (!(callee instanceof Library) || !given) return undefined
  const all = given as readonly Given[]
  const [, kind] = /(Dynamic(?:List|Detail)?)?Route$/.exec(callee.name) ?? []
  const url = valueGiven(run, all, 'url', 0)
  const [, below] = (typeof url === 'string' && /^\^?\{prefix\}(?=[/{$]|$)(.*)$/.exec(url)) || []
  if (below === undefined) return undefined
  const path = patternPath(below.replace('{trailing_slash}', '').replace('{lookup}', row)).replace(/^\//, '')
  if (kind) {
    const isOfRow = kind === 'DynamicDetail' || valueGiven(run, all, 'detail', 2) === true
    return { path, actions: [], isForDecorated: true, isOfRow }
  }
  const mapping = valueGiven(run, all, 'mapping', 1)
  const fields = mapping instanceof Thing ? [...mapping.fields] : []
  const actions = fields.flatMap(([name, action]) => {
    const method = name.toUpperCase()
    return isMethod(method) && typeof action === 'string' ? [[method, action] as const] : []
  })
  return { path, actions, isOfRow: false }
}
