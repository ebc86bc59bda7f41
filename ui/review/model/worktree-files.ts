import { engineUrl } from '../../../common/engine-api.ts'
import { filesByPath } from '../../core/change/change-index.ts'
import { changeOpen } from '../../core/change/changes.ts'
import { openChange } from '../../core/engine/page-api.ts'
import { getJson } from '../../core/engine/requests.ts'
import { perAnalysis } from '../../core/state/per-analysis.ts'
import { pageState } from '../../core/state/state.ts'

/** `file` returns files of the change, `source` any file of the worktree unless it is very large. */
type Route = 'file' | 'source'

type Lines = readonly string[]

/** Each analysis has its own lines, because it belongs to one version of one change. */
const linesOf = perAnalysis(() => ({ loaded: new Map<string, Lines>(), requests: new Map<string, Promise<Lines>>() }))

/** Returns the lines of a file in the open change's worktree, or undefined until they are loaded. */
export function fileLines(path: string): Lines | undefined {
  return pageState.analysis ? linesOf(pageState.analysis).loaded.get(path) : undefined
}

export function hunksOf(file: string) {
  return (pageState.analysis && filesByPath(pageState.analysis).get(file)?.hunks) ?? []
}

/** Returns the code of a new line, without the spaces around it. */
export function codeAt(file: string, line: number): string {
  const lines = hunksOf(file).flatMap((hunk) => hunk.lines)
  const text = lines.find(({ newNo }) => newNo === line)?.text ?? fileLines(file)?.[line - 1]
  return text?.trim() ?? ''
}

/** Returns a file's lines, and loads them if necessary. Rejects with a message for the user. */
export async function loadFileLines(path: string, route: Route = 'file'): Promise<Lines> {
  const analysis = pageState.analysis
  if (!analysis || !changeOpen()) throw new Error('No change is open')
  const { loaded, requests } = linesOf(analysis)
  const lines = loaded.get(path)
  if (lines) return lines
  const key = `${route} ${path}`
  // `forgetFileLines` replaces these maps, so an old answer never gets into the new ones.
  const loading = requests.get(key) ?? fetchLines(loaded, path, route).finally(() => requests.delete(key))
  requests.set(key, loading)
  return loading
}

async function fetchLines(loaded: Map<string, Lines>, path: string, route: Route): Promise<Lines> {
  const { lines } = await getJson(engineUrl(`GET /api/${route}`, { ...openChange(), path }))
  if (!lines) throw new Error('The file has no text')
  loaded.set(path, lines)
  return lines
}

/** Call this when files may have changed since their lines were loaded. */
export function forgetFileLines(): void {
  if (pageState.analysis) Object.assign(linesOf(pageState.analysis), { loaded: new Map(), requests: new Map() })
}

/**
 * Returns the result of a request if its change is still open. Otherwise returns undefined, even after an error,
 * because there is nothing left to update.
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
