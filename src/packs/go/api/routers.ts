import { addTo, groupBy } from '../../../../common/group-by.ts'
import { keeping } from '../../../../common/once.ts'
import { joinPath } from '../../shared/http.ts'
import { memberName } from '../../shared/member-name.ts'
import { anyOf, GROUPS } from './paths.ts'

export const ARGUMENTS = String.raw`\((?:[^()]|\((?:[^()]|\([^()]*\))*\))*\)`
/** Chained calls, such as `.Use(auth)`. */
export const CHAIN = String.raw`(?:\.\w+${ARGUMENTS})*`
// The router may be a field: in `s.router.Group("/api")`, its name is `router`.
const ROUTER = String.raw`(?:\w+\.)*(\w+)`
const PATH = String.raw`\(\s*"([^"]*)"`

const GROUP = new RegExp(String.raw`\b(\w+)\s*:?=\s*${ROUTER}(${CHAIN})\.(?:${GROUPS})${PATH}`)
// `admin := api.With(auth)`
const SAME = new RegExp(
  String.raw`\b(\w+)\s*:?=\s*${ROUTER}((?:\.(?:With|Use|NewRoute|Subrouter|Group|Host)${ARGUMENTS})+)()\s*$`,
)
// `handle := orders.Handle`
const METHOD_VALUE = new RegExp(String.raw`\b(\w+)\s*:=\s*${ROUTER}(${CHAIN})()\.(?:Handle|HandleFunc|Add)\s*$`)
// Without a parameter, the router itself has another path within the function.
const CLOSURE = new RegExp(
  String.raw`\b(\w+)(${CHAIN})\.(?:Route\(\s*"([^"]*)"\s*,|Group\(\s*(?:"([^"]*)"\s*,)?)\s*func\s*\(\s*(\w*)`,
)
const MOUNT = String.raw`\b(\w+)\.(?:Mount\(\s*"([^"]*)"|Handle\(\s*"([^"]*)"\s*,\s*http\.StripPrefix\(\s*"[^"]*")\s*,\s*`
const MOUNTED_VARIABLE = new RegExp(String.raw`${MOUNT}(\w+)\s*\)`)
const MOUNTED_CALL = new RegExp(String.raw`${MOUNT}(?!http\.)(\w+)(?:\{\})?((?:\.\w+)*)\(`)
// `r.Route("/orders", orders.Routes)`, `r.Group(orders.Routes)`
const MOUNTED_FUNCTION = new RegExp(
  String.raw`\b(\w+)(${CHAIN})\.(?:Route\(\s*"([^"]*)"\s*,|Group\()\s*([A-Za-z_][\w.]*)\s*\)`,
)
const CHAINED_GROUP = new RegExp(String.raw`\.(?:${GROUPS})${PATH}`, 'g')

const CALL = new RegExp(String.raw`(?<![\w.])([A-Za-z_][\w.]*)(?=(${ARGUMENTS}))`, 'g')
// `api`, `s.router.Group("/orders", auth)`, `r.PathPrefix("/orders").Subrouter()`, `orders.Handle`
const GIVEN = new RegExp(
  String.raw`^(?:\w+\.)*?(\w+)(${CHAIN}\.(?:\w*Group|PathPrefix)${ARGUMENTS})?(?:\.Subrouter\(\))?(?:\.(?:Handle|HandleFunc|Add))?$`,
)
const NO_FUNCTION = /^(?:func|if|for|switch|return|make|len|append|new|go|defer|panic|print|println)$/

const FUNCTION = /^func\s+(?:\(\s*(?:\w+\s+)?\*?(\w+)[^)]*\)\s*)?(\w+)\s*(?:\[[^\]]*\]\s*)?\(\s*(\w*)/
// Types of libraries, and the application's own routers: `r server.Router`
const ROUTER_TYPE = String.raw`\b(\w+)\s+\*?(?:(?:chi|mux|gin|echo|fiber|http|httprouter|iris)\.(?:IRoutes|Group|Engine|Echo|ServeMux|Mux|App|Party)|(?:\w+\.)?\w*Router(?:Group)?)\b`
const ROUTER_TYPES = new RegExp(ROUTER_TYPE, 'g')
/** Whether a function of the text gets a router as an argument. */
export const takesRouter = (text: string): boolean => TAKES_ROUTER.test(text)
const TAKES_ROUTER = new RegExp(String.raw`^func\b.*[(,]\s*${ROUTER_TYPE}`, 'm')
const MOST_PARAMETER_LINES = 12
/** Most applications add the same routes to one or two routers. */
const MOST_CALLS = 3
const LOCAL = /\b(\w+)(?:\s*,\s*\w+)*\s*:=|\bvar\s+(\w+)/
// `api = router.Group("/api")` sets a variable that is declared elsewhere.
const SET = /^\s*\w+\s*=/
const IMPORT = /^\s*(?:import\s+)?(?:(\w+)\s+)?"(?:[^"]*\/)?([\w.-]+?)(?:\/v\d+)?"\s*$/

export const withoutComment = (line: string): string => line.replace(/\/\/.*/, '')
/** Removes the contents of strings, for counting brackets. */
export const bare = (line: string): string => withoutComment(line).replace(/`[^`]*`|"(?:\\.|[^"\\])*"/g, '""')
export const count = (text: string, character: string): number => text.split(character).length - 1

/** `on` is the function whose callers determine where the path is mounted. */
export interface Place {
  prefix: string
  on?: string
}

/** A path on the router with this name in `fn`. */
interface Path {
  name: string
  fn?: string
  prefix: string
  /** The function gets the router as an argument. */
  given?: true
  /** The function doesn't define the router. */
  free?: true
}

/** `fn` adds routes to a path: it gets the router there, or creates the one to mount. */
interface Call {
  fn: string
  path: Path
  mounted?: true
  /** `fn` is a variable with the router, not a function. */
  held?: true
}

interface Binding {
  name: string
  path: Path
  from: number
  to: number
  depth: number
}

/** Tracks which router a name refers to on each line. */
class Scopes {
  /** By name, in the order of their lines. */
  readonly #all = new Map<string, Binding[]>()
  readonly #open: Binding[] = []

  /** `from` is the index of a line, `depth` the number of open braces around it. */
  bind(name: string, path: Path, from: number, depth: number): void {
    const binding = { name, path, from, to: Number.POSITIVE_INFINITY, depth }
    addTo(this.#all, name, binding)
    this.#open.push(binding)
  }

  close(depth: number, line: number): void {
    while (depth < (this.#open.at(-1)?.depth ?? Number.NEGATIVE_INFINITY)) this.#open.pop()!.to = line
  }

  find(name: string, line: number): Path | undefined {
    const all = this.#all.get(name) ?? []
    let [before, after] = [0, all.length]
    while (before < after) {
      const middle = (before + after) >> 1
      if (all[middle]!.from <= line) before = middle + 1
      else after = middle
    }
    while (before > 0 && all[before - 1]!.to < line) before--
    return all[before - 1]?.path
  }
}

// Longer lines aren't written by hand, and are skipped.
const LONGEST_LINE = 2000

/** The routers of a file, and the functions that get or create them. */
export interface Routers {
  /** `index` is that of the line, `chain` has the groups that are chained to the router there. */
  at(index: number, name: string, chain?: string): Place
  calls: readonly (Place & Omit<Call, 'path'>)[]
}

const chained = (chain: string) => joinPath(...Array.from(chain.matchAll(CHAINED_GROUP), ([, path = '']) => path))

export function routersOf(all: readonly string[]): Routers {
  const lines = all.map((line) => (line.length > LONGEST_LINE ? '' : line))
  const scopes = new Scopes()
  /** Groups by name alone: a field may be set in one function and used in another. */
  const fields = new Map<string, Path>()
  const mounted = new Map<string, Path>()
  const calls: Call[] = []
  /** Calls with a router that has no path yet. It may be mounted further down. */
  const others: Call[] = []
  let fn: string | undefined
  let depth = 0

  const pathAt = (line: number, name: string, ...parts: readonly string[]): Path => {
    const path = scopes.find(name, line) ?? fields.get(name) ?? { name, fn, prefix: '', free: true }
    return { ...path, prefix: joinPath(path.prefix, ...parts) }
  }
  const readFunction = (index: number, [, type, name, first]: RegExpExecArray) => {
    fn = type ? `${type}.${name}` : name
    if (first) scopes.bind(first, { name: first, fn, prefix: '' }, index, depth + 1)
    for (const router of routersGiven(lines, index))
      scopes.bind(router, { name: router, fn, prefix: '', given: true }, index, depth + 1)
  }
  const readMount = (index: number, line: string) => {
    const [, on = '', path = '', stripped = '', variable] = MOUNTED_VARIABLE.exec(line) ?? []
    if (variable) mounted.set(`${fn}#${variable}`, pathAt(index, on, path, stripped))
    const [, onto = '', callPath = '', strippedPath = '', maker, method = ''] = MOUNTED_CALL.exec(line) ?? []
    if (maker) calls.push({ fn: maker + method, mounted: true, path: pathAt(index, onto, callPath, strippedPath) })
    const [, above = '', chain = '', routePath = '', given] = MOUNTED_FUNCTION.exec(line) ?? []
    if (given) calls.push({ fn: given, mounted: true, path: pathAt(index, above, chained(chain), routePath) })
  }
  const readVariable = (index: number, line: string) => {
    const [, group, parent = '', chain = '', path = ''] =
      GROUP.exec(line) ?? SAME.exec(line) ?? METHOD_VALUE.exec(line) ?? []
    const [, local = '', declared = local] = LOCAL.exec(line) ?? []
    // Other files of the package may use its variables, and set them.
    const isShared = !group && depth === 0 && routersGiven(lines, index).includes(declared)
    const found = group
      ? pathAt(index, parent, chained(chain), path)
      : { name: declared, fn: isShared ? declared : fn, prefix: '', ...(isShared && { given: true as const }) }
    if (group && SET.test(line)) calls.push({ fn: group, path: found, held: true })
    if (group && parent !== group) fields.set(group, found)
    if (group || declared) scopes.bind(group ?? declared, found, index + 1, depth)
  }
  const readClosure = (index: number, line: string) => {
    const [, on, chain = '', path = '', group = '', parameter] = CLOSURE.exec(line) ?? []
    if (on) scopes.bind(parameter || on, pathAt(index, on, chained(chain), path, group), index + 1, depth + 1)
  }

  for (const [index, raw] of lines.entries()) {
    const line = withoutComment(raw)
    const header = FUNCTION.exec(line)
    if (header) readFunction(index, header)
    else
      for (const call of givenIn(wholeCall(lines, index), (name, chain = '') => pathAt(index, name, chained(chain))))
        (call.path.prefix !== '/' || call.path.given ? calls : others).push(call)
    // These checks exclude most lines much faster than the patterns.
    if (/\.(?:Mount|Handle|Route|Group)\(/.test(line)) readMount(index, line)
    if (line.includes('=') || line.includes('var')) readVariable(index, line)
    if (line.includes('func')) readClosure(index, line)
    if (!raw.includes('{') && !raw.includes('}')) continue
    const code = bare(raw)
    depth += count(code, '{') - count(code, '}')
    if (!code.includes('}')) continue
    scopes.close(depth, index)
    if (depth === 0) fn = undefined
  }

  calls.push(...others.filter(({ path }) => mounted.has(`${path.fn}#${path.name}`)))

  const callsByName = groupBy(calls, ({ fn }) => memberName(fn))
  const imported = new Set(lines.flatMap((line) => IMPORT.exec(line)?.slice(1).find(Boolean)?.toLowerCase() ?? []))
  // A method is called on a value, so what precedes the dot mustn't be a package. A field is named after its type.
  const mayBeMethod = (called: string, method: string) => {
    const [first = '', ...fields] = called.toLowerCase().split('.').slice(0, -1)
    const type = method.replace(/\..*/, '').toLowerCase()
    const field = fields.at(-1)?.replace(/s$/, '')
    return first !== '' && !imported.has(first) && (!field || type.includes(field) || field.includes(type))
  }
  const callsOf = keeping((within) => {
    const called = callsByName.get(memberName(within)) ?? []
    const isMeant = ({ fn, path }: Call) =>
      path.fn !== within && (within.includes('.') ? mayBeMethod(fn, within) : fn === within)
    // Calls of methods are only found by name, so the first one has to do.
    return called
      .filter(isMeant)
      .slice(0, within.includes('.') ? 1 : MOST_CALLS)
      .map(({ path }) => path)
  })

  /** Follows the calls and mounts in the rest of the file. */
  function placeOf({ name, fn: within, prefix, free }: Path, levels = 6): Place {
    const known = mounted.get(`${within}#${name}`) ?? (free ? fields.get(name) : undefined)
    const outer = known ? [known] : callsOf(within ?? '')
    const [place, ...others] = levels === 0 ? [] : outer.map((path) => placeOf(path, levels - 1))
    if (!place) return { prefix, ...(within && { on: within }) }
    const prefixes = [place, ...others.filter(({ on }) => on === place.on)].map((each) => each.prefix)
    return { ...place, prefix: joinPath(anyOf(prefixes), prefix) }
  }
  return {
    at: (index, name, chain = '') => placeOf(pathAt(index, name, chained(chain))),
    calls: calls.map(({ path, ...call }) => ({ ...call, ...placeOf(path) })),
  }
}

/** Adds the lines on which a call continues. */
function wholeCall(lines: readonly string[], index: number): string {
  let call = withoutComment(lines[index] ?? '')
  if (!/[(,]\s*$/.test(call)) return call
  for (let next = index + 1; next < index + MOST_PARAMETER_LINES; next++) {
    if (count(call, '(') <= count(call, ')') || call.includes('{')) break
    call += ` ${withoutComment(lines[next] ?? '').trim()}`
  }
  return call
}

/** Returns the parameters that are routers, of the function that begins on a line. */
function routersGiven(lines: readonly string[], index: number): string[] {
  const [parameters = ''] = lines
    .slice(index, index + MOST_PARAMETER_LINES)
    .join('\n')
    .split('{', 1)
  return Array.from(parameters.matchAll(ROUTER_TYPES), ([, name = '']) => name)
}

/**
 * Returns the calls that may get a router. Of several names, the one with a path counts, or else one that comes from
 * elsewhere.
 */
function givenIn(line: string, pathOf: (name: string, chain?: string) => Path): Call[] {
  return [...line.matchAll(CALL)].flatMap(([, fn = '', list = '']): Call[] => {
    if (NO_FUNCTION.test(fn)) return []
    const paths = list
      .slice(1, -1)
      .split(/,(?![^()]*\))/)
      .flatMap((argument) => {
        const [, router, chain] = GIVEN.exec(argument.trim()) ?? []
        return router ? [pathOf(router, chain)] : []
      })
    const path = paths.find(({ prefix }) => prefix !== '/') ?? paths.find(({ given }) => given)
    return (path ? [path] : paths).map((each) => ({ fn, path: each }))
  })
}
