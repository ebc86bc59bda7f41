import type { Analysis } from '../../../common/records/analysis.ts'
import { changeOpen } from '../../core/changes.ts'
import { sessionQuery } from '../../core/page-api.ts'
import { getJson } from '../../core/requests.ts'
import { pageState } from '../../core/state.ts'

/** "file" gives the files of a change; "source" all of the worktree, but none that is very large. */
type Route = 'file' | 'source'

/** An analysis is one version of one change, and so are the lines that were loaded beside it. */
const known = new WeakMap<Analysis, Map<string, readonly string[]>>()
const underWay = new WeakMap<Analysis, Map<string, Promise<readonly string[]>>>()

/** The lines of a file in the open change's worktree, once they are loaded. */
export function fileLines(path: string): readonly string[] | undefined {
  return pageState.A ? known.get(pageState.A)?.get(path) : undefined
}

/** Loads a file's lines unless they are there. Rejects with a sentence for the person. */
export async function loadFileLines(path: string, route: Route = 'file'): Promise<readonly string[]> {
  const analysis = pageState.A
  if (!analysis || !changeOpen()) throw new Error('No change is open')
  const lines = known.get(analysis)?.get(path)
  if (lines) return lines
  const key = `${route} ${path}`
  const running = mapOf(underWay, analysis)
  const loading = running.get(key) ?? fetchLines(analysis, path, route).finally(() => running.delete(key))
  running.set(key, loading)
  return loading
}

async function fetchLines(analysis: Analysis, path: string, route: Route): Promise<readonly string[]> {
  const loaded = mapOf(known, analysis)
  const { lines } = await getJson<{ lines?: string[] }>(
    `/api/${route}${sessionQuery()}&path=${encodeURIComponent(path)}`,
  )
  if (!lines) throw new Error('The file has no text')
  // If the lines were forgotten meanwhile, this map is too.
  loaded.set(path, lines)
  return lines
}

function mapOf<T>(maps: WeakMap<Analysis, Map<string, T>>, analysis: Analysis): Map<string, T> {
  const map = maps.get(analysis) ?? new Map<string, T>()
  maps.set(analysis, map)
  return map
}

/** The files may have changed since their lines were loaded. */
export function forgetFileLines(): void {
  if (!pageState.A) return
  known.delete(pageState.A)
  underWay.delete(pageState.A)
}

/**
 * What was asked for a change, if that is still the open one; else undefined, also for a failure: nobody waits for it
 * any more, and there is nothing to draw.
 */
export async function whileOpen<T>(change: string | null, asked: Promise<T>): Promise<T | undefined> {
  try {
    const answer = await asked
    return pageState.cur === change ? answer : undefined
  } catch (error) {
    if (pageState.cur === change) throw error
    return undefined
  }
}
