import type { EntryPoint } from '../../../common/records/findings.ts'
import { once } from '../../base/once.ts'
import { quoted } from '../../packs/contract.ts'
import { codeOf } from '../../packs/shared/code.ts'
import type { Run } from '../reading/run.ts'
import { mayHold } from '../reading/search.ts'
import { READER_GLOBS } from '../text/source-files.ts'
import { routerKeys, routersIn, routersWithin } from './entry-uses.ts'

/** How clients call a procedure: `orders.place.useMutation()`. Without routers, they are unknown. */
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
  return (entry) => {
    const own = { name: entry.field, routers: routersFor(run, entry.file) }
    if (!held().includes(entry)) return [own]
    const listed = listing().flatMap((path) =>
      path === entry.file ? [] : listedAs(run.textOf(path), entry.field, () => mountKeys(run, path)),
    )
    return listed.length > 0 ? listed : [own]
  }
}

/** Finds `place: placeOrder` in a router. `mounted` returns the keys of the file's routers in other routers. */
function listedAs(text: string, name: string, mounted: () => string[]): ProcedureName[] {
  const { bare, pair } = codeOf(text, 'script')
  const listed = new RegExp(`(?<![\\w$.])([\\w$]+)\\s*:\\s*${quoted(name)}(?![\\w$])`, 'g')
  return Array.from(bare.matchAll(listed), ({ 1: key = '', index }) => {
    // The innermost object around it may belong to a key: `cart: { place: placeOrder }`, `cart: router({ … })`
    let open = bare.lastIndexOf('{', index)
    while (open !== -1 && (pair.get(open) ?? 0) < index) open = bare.lastIndexOf('{', open - 1)
    const outer = /([\w$]+)\s*:\s*(?:[\w$.]*[rR]outer\(\s*)?$/.exec(
      bare.slice(Math.max(0, open - 100), Math.max(0, open)),
    )
    return { name: key, routers: outer ? [outer[1]!] : mounted() }
  })
}

/** Returns the keys under which other files mount the routers of a file. */
function mountKeys(run: Run, path: string): string[] {
  const routers = routersIn(run.textOf(path))
  if (routers.length === 0) return []
  const files = mayHold(run, { patterns: routers, as: 'words', globs: READER_GLOBS })
  return files.flatMap((file) => (file === path ? [] : routerKeys(run.textOf(file), routers)))
}

/** Returns the names by which clients access the routers of a file; empty if no other file mounts them. */
function routersFor(run: Run, path: string): string[] {
  const keys = mountKeys(run, path)
  return keys.length > 0 ? [...keys, ...routersWithin(run.textOf(path))] : []
}
