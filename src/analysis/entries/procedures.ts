import { keeping, once } from '../../../common/once.ts'
import type { EntryPoint } from '../../../common/records/findings.ts'
import { quoted } from '../../packs/contract.ts'
import { codeOf } from '../../packs/shared/code.ts'
import { namesOf } from '../calls/names.ts'
import type { Run } from '../reading/run.ts'
import { mayHold } from '../reading/search.ts'
import { READER_GLOBS } from '../text/source-files.ts'
import { routerKeys, routersIn, routersWithin } from './entry-uses.ts'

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
  const held = once(() => entries.filter((entry) => entry.api === 'rpc' && isHeld(entry)))
  const listing = once(() => {
    const names = held().map(({ field }) => field)
    return names.length > 0 ? mayHold(run, { patterns: names, as: 'words', globs: READER_GLOBS }) : []
  })
  const names = namesOf(run)
  const mountsOf = keeping((path) => mountsIn(run, path))
  return (entry) => {
    const within = routersWithin(run.textOf(entry.file))
    const mounted = mountsOf(entry.file)
    const routers = mounted.flatMap((router) => [router, ...within.map((key) => `${router}.${key}`)])
    const own = { name: entry.field, routers }
    if (!held().includes(entry)) return [own]
    // Several files may declare a procedure with this name.
    const isMeant = (path: string) =>
      path !== entry.file && (names.importedBy(path).get(entry.field)?.file ?? entry.file) === entry.file
    const listed = listing()
      .filter(isMeant)
      .flatMap((path) => listedAs(run.textOf(path), entry.field, () => mountsOf(path)))
    return listed.length > 0 ? listed : [own]
  }
}

/** Finds `place: placeOrder` in a router. `mounted` returns the names of the file's routers. */
function listedAs(text: string, name: string, mounted: () => readonly string[]): ProcedureName[] {
  const { bare, pair } = codeOf(text, 'script')
  const listed = new RegExp(`(?<![\\w$.])([\\w$]+)\\s*:\\s*${quoted(name)}(?![\\w$])`, 'g')
  return Array.from(bare.matchAll(listed), ({ 1: key = '', index }) => {
    // `cart: { place: placeOrder }`, `cart: router({ place: placeOrder })`
    const keys: string[] = []
    for (let open = bare.lastIndexOf('{', index); open > 0; open = bare.lastIndexOf('{', open - 1)) {
      if ((pair.get(open) ?? 0) < index) continue
      const [, outer] = NESTED.exec(bare.slice(Math.max(0, open - LONGEST_KEY), open)) ?? []
      if (outer) keys.unshift(outer)
    }
    const routers = mounted()
    return {
      name: key,
      routers: routers.length > 0 ? routers.map((router) => [router, ...keys].join('.')) : keys.slice(-1),
    }
  })
}

const NESTED = /([\w$]+)\s*:\s*(?:[\w$.]*[rR]outer\(\s*)?$/
const LONGEST_KEY = 100
const MOST_LEVELS = 3

/** Returns the full names under which other files mount the routers of a file: "shop.orders". */
function mountsIn(run: Run, path: string, levels = MOST_LEVELS): string[] {
  const routers = routersIn(run.textOf(path))
  if (routers.length === 0 || levels === 0) return []
  const files = mayHold(run, { patterns: routers, as: 'words', globs: READER_GLOBS })
  return files.flatMap((file) => {
    const keys = file === path ? [] : routerKeys(run.textOf(file), routers)
    const outer = keys.length > 0 ? mountsIn(run, file, levels - 1) : []
    return keys.flatMap((key) => (outer.length > 0 ? outer.map((router) => `${router}.${key}`) : key))
  })
}
