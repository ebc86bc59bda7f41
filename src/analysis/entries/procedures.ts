import { groupBy } from '../../../common/group-by.ts'
import { keeping, once } from '../../../common/once.ts'
import type { EntryPoint } from '../../../common/records/findings.ts'
import { quoted } from '../../packs/contract.ts'
import { codeOf } from '../../packs/shared/code.ts'
import { namesOf } from '../calls/names.ts'
import type { Run } from '../reading/run.ts'
import { mayHold } from '../reading/search.ts'
import { READER_GLOBS } from '../text/source-files.ts'
import { namesListed, routersIn, routersWithin } from './entry-uses.ts'

/** How clients call a procedure: "place" in "shop.orders". Without routers, they are unknown. */
export interface ProcedureName {
  name: string
  routers: readonly string[]
}

export type ProcedureNames = (entry: EntryPoint) => readonly ProcedureName[]

/** Returns a function for the names of the RPC procedures in `entries`. */
export function procedureNames(run: Run, entries: readonly EntryPoint[]): ProcedureNames {
  const isHeld = ({ field, file, line }: EntryPoint) =>
    new RegExp(`\\bconst\\s+${quoted(field)}\\s*=`).test(run.textOf(file).split('\n')[line - 1] ?? '')
  const held = once(() => new Set(entries.filter((entry) => entry.api === 'rpc' && isHeld(entry))))
  const heldNames = once(() => [...new Set(Array.from(held(), ({ field }) => field))])
  /** By the name of the constant. */
  const listings = once(() => {
    const patterns = heldNames()
    const files = patterns.length > 0 ? mayHold(run, { patterns, as: 'words', globs: READER_GLOBS }) : []
    return groupBy(
      files.flatMap((path) => listedIn(run, path, patterns).map((listing) => ({ ...listing, path }))),
      ({ constant }) => constant,
    )
  })
  const names = namesOf(run)
  const mountsOf = routerMounts(run)
  return (entry) => {
    const within = run.known(entry.file, routersWithin)
    const mounted = mountsOf(entry.file)
    const routers = mounted.flatMap((router) => [router, ...within.map((key) => `${router}.${key}`)])
    const own = { name: entry.field, routers }
    if (!held().has(entry)) return [own]
    // Several files may declare a procedure with this name.
    const isMeant = (path: string) =>
      path !== entry.file && (names.importedBy(path).get(entry.field)?.file ?? entry.file) === entry.file
    const listed = (listings().get(entry.field) ?? [])
      .filter(({ path }) => isMeant(path))
      .map(({ path, name, keys }) => {
        const routers = mountsOf(path)
        const inner = routers.map((router) => [router, ...keys].join('.'))
        return { name, routers: routers.length > 0 ? inner : keys.slice(-1) }
      })
    return listed.length > 0 ? listed : [own]
  }
}

/** A procedure in a router: `place: placeOrder`. */
interface Listing {
  name: string
  constant: string
  /** The keys of the objects around it. */
  keys: readonly string[]
}

const listedIn = (run: Run, path: string, constants: readonly string[]): readonly Listing[] =>
  run.findings.keep(`listed in ${path} ${constants.join()}`, () => findListings(run.textOf(path), constants))

function findListings(text: string, constants: readonly string[]): Listing[] {
  const listed = new RegExp(`:(?<=(?<![\\w$.])([\\w$]+)\\s*:)\\s*(${constants.map(quoted).join('|')})(?![\\w$])`, 'g')
  // Most files only import a procedure.
  if (text.search(listed) === -1) return []
  const { bare, pair } = codeOf(text, 'script')
  return Array.from(bare.matchAll(listed), ({ 1: name = '', 2: constant = '', index }) => {
    // `cart: { place: placeOrder }`, `cart: router({ place: placeOrder })`
    const keys: string[] = []
    for (let open = bare.lastIndexOf('{', index); open > 0; open = bare.lastIndexOf('{', open - 1)) {
      if ((pair.get(open) ?? 0) < index) continue
      const [, outer] = NESTED.exec(bare.slice(Math.max(0, open - LONGEST_KEY), open)) ?? []
      if (outer) keys.unshift(outer)
    }
    return { name, constant, keys }
  })
}

const NESTED = /([\w$]+)\s*:\s*(?:[\w$.]*[rR]outer\(\s*)?$/
const LONGEST_KEY = 100
const MOST_LEVELS = 3

/** Returns a function for the full names under which other files mount the routers of a file: "shop.orders". */
function routerMounts(run: Run): (path: string) => readonly string[] {
  const files = once(() => mayHold(run, { patterns: ['router(', 'Router('], as: 'text', globs: READER_GLOBS }))
  const mountsIn = (path: string, levels: number): string[] => {
    const routers = new Set(run.known(path, routersIn))
    if (routers.size === 0 || levels === 0) return []
    return files().flatMap((file) => {
      const listed = file === path ? [] : run.known(file, namesListed)
      const keys = listed.flatMap(([key, name]) => (routers.has(name) ? key : []))
      const outer = keys.length > 0 ? mountsIn(file, levels - 1) : []
      return keys.flatMap((key) => (outer.length > 0 ? outer.map((router) => `${router}.${key}`) : key))
    })
  }
  return keeping((path) => mountsIn(path, MOST_LEVELS))
}
