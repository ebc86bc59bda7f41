import { keeping, once } from '../../../common/once.ts'
import type { EntryPoint } from '../../../common/records/findings.ts'
import { quoted } from '../../packs/contract.ts'
import { languageOf } from '../../packs/registry.ts'
import { PatternSearch } from '../../packs/shared/pattern-search.ts'
import { detectOps, seeingRules } from '../effects/effects.ts'
import { functionsAt, type Run } from '../reading/run.ts'
import { bodiesAround, bodiesOf } from '../text/bodies.ts'
import type { ClientMethod } from './client-requests.ts'
import type { Entries } from './entries.ts'
import {
  askedParts,
  asksElsewhere,
  clientOf,
  constantName,
  requests as hasRequest,
  MOST_LINES,
  mostSpecific,
  namingLines,
  uiUses,
} from './entry-uses.ts'
import type { ProcedureName, ProcedureNames } from './procedures.ts'
import { requestedRoutes } from './requested-routes.ts'
import { isMethodOf } from './requests.ts'

/** An entry point that a file calls, with the numbers of the calling lines. */
export interface EntryUse {
  entry: EntryPoint
  lines: readonly number[]
  /** Methods of the file's classes that request the entry point in a base class, with paths from this file. */
  inherited?: readonly ClientMethod[]
}

/** Returns the entry points that a file uses. Only screens can use other ones than HTTP routes. */
export type EntryUses = (path: string, kind: 'screen' | 'client') => readonly EntryUse[]

const CALLS_PROCEDURE = /\.(?:use[A-Z]|query|mutate|subscribe)/
// `PATHS.orders`
const CONSTANTS = /(?<![\w$.])(?!JSON\b|URL\b)[A-Z][A-Z\d_]{2,}\.\w/

export function entryUses(run: Run, { list, implFiles, declaredIn }: Entries, namesOf: ProcedureNames): EntryUses {
  const { findings } = run
  const parts = new Map(list.map((entry) => [entry, entry.api === 'http' ? askedParts(entry.field) : []]))
  const constantOf = keeping(constantName)
  const search = once(() => {
    const names = new Set([...parts.values()].flat().flatMap((part) => [part, constantOf(part)]))
    return new PatternSearch(Array.from(names, (name) => ({ name, source: quoted(name) })))
  })
  /** By path: the numbers of the entry points that the file declares or handles. */
  const own = new Map<string, Set<number>>()
  for (const [nth, { file, key }] of list.entries())
    for (const path of [file, implFiles.get(key) ?? file]) own.set(path, (own.get(path) ?? new Set()).add(nth))
  const seeEntries = findings.source('entry points', () =>
    JSON.stringify(list.map(({ api, root, field, file }) => [api, root, field, file])),
  )
  const seeOwn = findings.source('own entry points', (path) => [...(own.get(path) ?? [])].join())
  const declaredAt = findings.source('declared entry points', (path) => declaredIn(path).join())
  const proceduresAt = findings.source('procedures', (nth) => JSON.stringify(namesOf(list[Number(nth)]!)))
  const seeRules = seeingRules(run)
  const callsTo = (entry: EntryPoint): ProcedureName[] => JSON.parse(proceduresAt(String(list.indexOf(entry))))

  /** Returns the entry points whose fixed parts a text contains. */
  function mentioned(entries: readonly EntryPoint[], text: string): EntryPoint[] {
    const hasConstants = once(() => CONSTANTS.test(text))
    const possible = new Set(Array.from(search().possibleIn(text), ({ name }) => name))
    const contains = (name: string) => possible.has(name) && text.includes(name)
    // Cached, because many routes have the same parts.
    const holds = keeping((part) => contains(part) || (hasConstants() && contains(constantOf(part))))
    return entries.filter((entry) => {
      const all = parts.get(entry)!
      const last = all.at(-1)
      // With `PATHS.orders`, the start of the path may be in another file.
      return last === undefined || (holds(last) && (all.every(holds) || hasConstants()))
    })
  }

  const { asksApi, requestsTo } = requestedRoutes(run)

  function readUses(path: string, kind: 'screen' | 'client'): EntryUse[] {
    const text = run.textOf(path)
    const others = list.filter((entry, nth) => entry.api !== 'http' || !own.get(path)?.has(nth))
    // Exclude most files before their imports are removed.
    const likely = mentioned(others, text)
    if (likely.length === 0) return []
    const client = clientOf(text)
    const used = mentioned(likely, client.withoutImports)
    const routes = used.filter(({ api }) => api === 'http')
    const requests = requestsTo(routes, path)
    const isNamed = (entry: EntryPoint) => {
      if (kind === 'client') return entry.api === 'http' && hasRequest(client.withoutImports, entry.field)
      if (entry.api !== 'rpc') return uiUses(client, entry)
      return CALLS_PROCEDURE.test(text) && callsTo(entry).some(({ name }) => uiUses(client, { ...entry, field: name }))
    }
    // Many paths below "/files/*" may belong to other routes.
    const isCertain = (entry: EntryPoint) => !entry.field.includes('*') || parts.get(entry)!.length > 1
    const named = used.filter((entry) => requests.has(entry) || (isCertain(entry) && isNamed(entry)))
    if (named.length === 0) return []

    const lines = text.split('\n')
    // `app.get('/orders', list)` declares a route of another server. The path may be on the next line.
    const declared = new Set(declaredAt(path).split(',').map(Number))
    const declares = (line: number) =>
      declared.has(line) || (declared.has(line - 1) && /\(\s*$/.test(lines[line - 2] ?? ''))
    const requested = Array.from(requests, ([entry, all]): EntryUse | [] => {
      const sent = all.filter((each) => isMethodOf(each, entry.root) && !declares(each.line))
      const from = [...new Set(sent.map(({ line }) => line))].slice(0, MOST_LINES)
      return sent.length > 0 ? { entry, lines: from, inherited: sent.flatMap(({ by }) => by ?? []) } : []
    })
    // Other files only name the path. Outside of screens, it may be part of a link, a setting or a description.
    const sendsAt = once(() => {
      seeRules(languageOf(path).id)
      return sendingLines(run, path, lines)
    })
    const naming = mostSpecific(named, client.withoutImports).flatMap((entry): EntryUse | [] => {
      if (requests.has(entry)) return []
      const forms = entry.api === 'rpc' ? callsTo(entry) : [{ name: entry.field, routers: [] }]
      const all = forms.flatMap(({ name, routers }) => {
        const called = { ...entry, field: name }
        return namingLines(client, called).map((line) => ({
          line,
          isMeant:
            !declares(line) &&
            !asksElsewhere(lines, line, called, routers) &&
            !(entry.api === 'http' && asksApi(entry, lines[line - 1] ?? '')) &&
            (kind === 'screen' || sendsAt()(line)),
        }))
      })
      const meant = all.filter(({ isMeant }) => isMeant).map(({ line }) => line)
      return all.length > 0 && meant.length === 0 ? [] : { entry, lines: meant }
    })
    return [...requested.flat(), ...naming]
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

/** Returns a function that checks whether a request is sent on a line, or anywhere in the function around it. */
function sendingLines(run: Run, path: string, lines: readonly string[]): (line: number) => boolean {
  const rules = run.config.ops[languageOf(path).id]
  const sends = (text: string) => detectOps(text, rules).some(({ kind }) => kind === 'external')
  const bodies = bodiesOf(lines, functionsAt(run, path))
  return (at) => {
    const { line, end } = bodiesAround(bodies)(at).at(-1) ?? { line: at, end: at + 1 }
    return lines.slice(line - 1, end - 1).some(sends)
  }
}
