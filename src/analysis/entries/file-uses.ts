import type { EntryPoint } from '../../../common/records/findings.ts'
import { keeping } from '../../base/once.ts'
import type { Run } from '../reading/run.ts'
import { mayHold } from '../reading/search.ts'
import { READER_GLOBS } from '../text/source-files.ts'
import { type ClientMethod, requestsOf } from './client-requests.ts'
import { entryDefsOf } from './definitions.ts'
import type { Entries } from './entries.ts'
import {
  askedParts,
  asksElsewhere,
  clientOf,
  requests as hasRequest,
  MOST_LINES,
  mostSpecific,
  namingLines,
  routerKeys,
  routersIn,
  routersWithin,
  uiUses,
} from './entry-uses.ts'
import { isMethodOf, isSentTo } from './requests.ts'

/** An entry point that a file calls, with the numbers of the calling lines. */
export interface EntryUse {
  entry: EntryPoint
  lines: readonly number[]
  /** Methods of the file's classes that request the entry point in a base class, with paths from this file. */
  inherited?: readonly ClientMethod[]
}

/** Returns the entry points that a file uses. Only screens can use other ones than HTTP routes. */
export type EntryUses = (path: string, kind: 'screen' | 'client') => readonly EntryUse[]

export function entryUses(run: Run, { list, implFiles }: Entries): EntryUses {
  const { findings } = run
  const parts = list.map(({ api, field }) => (api === 'http' ? askedParts(field) : []))
  const answers = (path: string, { file, key }: EntryPoint) => file === path || implFiles.get(key) === path
  const seeEntries = findings.source('entry points', () =>
    JSON.stringify(list.map(({ api, root, field, file }) => [api, root, field, file])),
  )
  const seeOwn = findings.source('own entry points', (path) =>
    list.flatMap((entry, nth) => (answers(path, entry) ? nth : [])).join(),
  )
  const routersOf = findings.source('routers', (path) => routersFor(run, path).join())
  const readUses = (path: string, kind: 'screen' | 'client') => {
    const client = clientOf(run.textOf(path))
    // Cached, because many routes have the same parts.
    const holds = keeping((part) => client.withoutImports.includes(part))
    const mayBeUsed = list.filter(
      (entry, nth) => parts[nth]!.every(holds) && !(entry.api === 'http' && answers(path, entry)),
    )
    if (mayBeUsed.length === 0) return []
    const text = client.text.split('\n')
    // `app.get('/orders', list)` declares a route of another server. The path may be on the next line.
    const declared = new Set(run.known(path, entryDefsOf).map(({ line }) => line))
    const declares = (line: number) =>
      declared.has(line) || (declared.has(line - 1) && /\(\s*$/.test(text[line - 2] ?? ''))

    const requests = requestsOf(run, path).filter(({ line }) => !declares(line))
    const routes = mayBeUsed.filter(({ api }) => api === 'http')
    const exact = new Set(
      requests.filter((each) => routes.some(({ field }) => !field.includes('*') && isSentTo(each, field))),
    )
    const requested = routes.flatMap((entry) => {
      const sent = requests.filter(
        (each) => isSentTo(each, entry.field) && (!exact.has(each) || !entry.field.includes('*')),
      )
      return sent.length > 0 ? { entry, sent: sent.filter((each) => isMethodOf(each, entry.root)) } : []
    })
    const isRequested = new Set(requested.map(({ entry }) => entry))
    const isNamed = (entry: EntryPoint) =>
      kind === 'screen' ? uiUses(client, entry) : entry.api === 'http' && hasRequest(client.withoutImports, entry.field)
    const named = mayBeUsed.filter((entry) => isRequested.has(entry) || isNamed(entry))
    const isMeant = (entry: EntryPoint) => {
      const routers = entry.api === 'rpc' ? routersOf(entry.file).split(',').filter(Boolean) : []
      return (line: number) => !declares(line) && !asksElsewhere(text, line, entry, routers)
    }
    return [
      ...requested.flatMap(({ entry, sent }) => {
        const lines = [...new Set(sent.map(({ line }) => line))].slice(0, MOST_LINES)
        return sent.length > 0 ? { entry, lines, inherited: sent.flatMap(({ by }) => by ?? []) } : []
      }),
      // Other clients only name the path.
      ...mostSpecific(named, client.withoutImports).flatMap((entry) => {
        if (isRequested.has(entry)) return []
        const all = namingLines(client, entry)
        const lines = all.filter(isMeant(entry))
        return all.length > 0 && lines.length === 0 ? [] : { entry, lines }
      }),
    ]
  }
  return (path, kind) => {
    const found = findings.keep(`entry points in ${kind} ${path}`, () => {
      seeEntries('')
      seeOwn(path)
      // The same entry points are other objects in the next run.
      return readUses(path, kind).map(({ entry, ...use }) => ({ nth: list.indexOf(entry), ...use }))
    })
    return found.map(({ nth, ...use }) => ({ entry: list[nth]!, ...use }))
  }
}

/** Returns the names by which clients access the RPC routers of a file; empty if no other file mounts them. */
function routersFor(run: Run, path: string): string[] {
  const text = run.textOf(path)
  const routers = routersIn(text)
  const keys = mayHold(run, { patterns: routers, as: 'words', globs: READER_GLOBS }).flatMap((file) =>
    routers.length > 0 && file !== path ? routerKeys(run.textOf(file), routers) : [],
  )
  return keys.length > 0 ? [...keys, ...routersWithin(text)] : []
}
