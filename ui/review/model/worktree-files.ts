import { changeOpen } from '../../core/change/changes.ts'
import { sessionQuery } from '../../core/engine/page-api.ts'
import { getJson } from '../../core/engine/requests.ts'
import { perAnalysis } from '../../core/state/per-analysis.ts'
import { pageState } from '../../core/state/state.ts'

/** "file" gives the files of a change; "source" all of the worktree, but none that is very large. */
type Route = 'file' | 'source'

type Lines = readonly string[]

/** An analysis is one version of one change, and so are the lines that are loaded beside it. */
const linesOf = perAnalysis(() => ({ loaded: new Map<string, Lines>(), underWay: new Map<string, Promise<Lines>>() }))

/** The lines of a file in the open change's worktree, once they are loaded. */
export function fileLines(path: string): Lines | undefined {
  return pageState.analysis ? linesOf(pageState.analysis).loaded.get(path) : undefined
}

/** Loads a file's lines unless they are there. Rejects with a sentence for the person. */
export async function loadFileLines(path: string, route: Route = 'file'): Promise<Lines> {
  const analysis = pageState.analysis
  if (!analysis || !changeOpen()) throw new Error('No change is open')
  const { loaded, underWay } = linesOf(analysis)
  const lines = loaded.get(path)
  if (lines) return lines
  const key = `${route} ${path}`
  // If the lines are forgotten meanwhile, so are these maps.
  const loading = underWay.get(key) ?? fetchLines(loaded, path, route).finally(() => underWay.delete(key))
  underWay.set(key, loading)
  return loading
}

async function fetchLines(loaded: Map<string, Lines>, path: string, route: Route): Promise<Lines> {
  const { lines } = await getJson<{ lines?: string[] }>(
    `/api/${route}${sessionQuery()}&path=${encodeURIComponent(path)}`,
  )
  if (!lines) throw new Error('The file has no text')
  loaded.set(path, lines)
  return lines
}

/** The files may have changed since their lines were loaded. */
export function forgetFileLines(): void {
  if (pageState.analysis) Object.assign(linesOf(pageState.analysis), { loaded: new Map(), underWay: new Map() })
}

/**
 * What was asked for a change, if that is still the open one; else undefined, also for a failure: nobody waits for it
 * any more, and there is nothing to draw.
 */
export async function whileOpen<T>(changeId: string | null, asked: Promise<T>): Promise<T | undefined> {
  try {
    const answer = await asked
    return pageState.openId === changeId ? answer : undefined
  } catch (error) {
    if (pageState.openId === changeId) throw error
    return undefined
  }
}
