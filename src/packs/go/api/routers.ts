import { groupBy } from '../../../../common/group-by.ts'
import { keeping, oncePer } from '../../../../common/once.ts'
import { joinPath } from '../../shared/http.ts'
import { memberName } from '../../shared/member-name.ts'
import type { Call } from './given-routers.ts'
import { anyOf, eachPath } from './paths.ts'
import { chained, RouterReader, routerKey } from './router-reader.ts'
import type { Path } from './scopes.ts'

/** Applications rarely add the same routes to more routers. */
const MOST_CALLS = 10
const IMPORT = /^\s*(?:import\s+)?(?:(\w+)\s+)?"(?:[^"]*\/)?([\w.-]+?)(?:\/v\d+)?"\s*$/
const MOST_LEVELS = 6

/** `on` is the function whose callers determine where the path is mounted. */
export interface Place {
  prefix: string
  on?: string
  onField?: string
}

// Longer lines aren't written by hand, and are skipped.
const LONGEST_LINE = 2000

/** The routers of a file, and the functions that get or create them. */
export interface Routers {
  /** `index` is that of the line, `chain` has the groups that are chained to the router there. */
  at(index: number, name: string, chain?: string): Place
  calls: readonly (Place & Omit<Call, 'path'>)[]
}

/** Cached, because the routes and the mounts of a file are read one after the other. */
export const routersOf = oncePer((all: readonly string[]): Routers => {
  const lines = all.map((line) => (line.length > LONGEST_LINE ? '' : line))
  const reader = new RouterReader(lines)
  const calls = reader.read()
  const placeOf = placeFinder(reader, calls, lines)
  return {
    at: (index, name, chain = '') => placeOf(reader.pathAt(index, name, chained(chain))),
    calls: calls.map(({ path, ...call }) => ({ ...call, ...placeOf(path) })),
  }
})

/** Returns a function that follows the calls and mounts in the rest of the file. */
function placeFinder(
  { mounted, fields, makers, returned }: Pick<RouterReader, 'mounted' | 'fields' | 'makers' | 'returned'>,
  calls: readonly Call[],
  lines: readonly string[],
): (path: Path) => Place {
  const pathsFor = pathsByFunction(calls, lines)
  const placeOf = (path: Path, levels: number): Place => {
    const { prefix, fn, free } = path
    const key = routerKey(path)
    const known = mounted.get(key) ?? (free ? fields.get(path.name) : returned.get(makers.get(key) ?? ''))
    const outer = known ? [known] : pathsFor(fn ?? '')
    const [place, ...others] = levels === 0 ? [] : outer.map((each) => placeOf(each, levels - 1))
    if (!place) return { prefix, ...(fn && { on: fn }), ...(free && { onField: path.name }) }
    const prefixes = [place, ...others.filter(({ on }) => on === place.on)].map((each) => each.prefix)
    return { ...place, prefix: joinPath(anyOf(prefixes.flatMap(eachPath)), prefix) }
  }
  return (path) => placeOf(path, MOST_LEVELS)
}

/** Returns a function that finds the paths to which the callers of a function let it add routes. */
function pathsByFunction(calls: readonly Call[], lines: readonly string[]): (fn: string) => readonly Path[] {
  const callsByName = groupBy(calls, ({ fn }) => memberName(fn))
  const imported = new Set(lines.flatMap((line) => IMPORT.exec(line)?.slice(1).find(Boolean)?.toLowerCase() ?? []))
  // A method is called on a value, so what precedes the dot mustn't be a package. A field is named after its type.
  const mayBeMethod = (called: string, method: string) => {
    const [first = '', ...fields] = called.toLowerCase().split('.').slice(0, -1)
    const type = method.replace(/\..*/, '').toLowerCase()
    const field = fields.at(-1)?.replace(/s$/, '')
    return first !== '' && !imported.has(first) && (!field || type.includes(field) || field.includes(type))
  }
  return keeping((fn) => {
    const isMethod = fn.includes('.')
    const isMeant = (call: Call) => call.path.fn !== fn && (isMethod ? mayBeMethod(call.fn, fn) : call.fn === fn)
    const sameName = callsByName.get(memberName(fn)) ?? []
    // `orders{}.Routes()` names the type.
    const exact = sameName.filter((call) => call.fn === fn)
    const meant = (exact.length > 0 ? exact : sameName).filter(isMeant)
    const paths = meant.map(({ path }) => path)
    // Calls of methods are only found by name, so the first one has to do, unless each one gives a path.
    return paths.slice(0, isMethod && !paths.some(({ prefix }) => prefix.includes('‹')) ? 1 : MOST_CALLS)
  })
}
