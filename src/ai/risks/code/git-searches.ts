import { basename, extname } from 'node:path/posix'
import { setImmediate as turn } from 'node:timers/promises'
import { addTo } from '../../../../common/group-by.ts'
import { type FoundLine, parseLines } from '../../../analysis/reading/search.ts'
import { READER_GLOBS } from '../../../analysis/text/source-files.ts'
import { isSecretFile } from '../../../base/secrets.ts'
import { listWorkingFilesAsync } from '../../../git/files/working-files.ts'
import { git } from '../../../git/run/run-git.ts'

const PATIENCE_MS = 5000
const MAX_OUTPUT = 8 * 1024 * 1024
const MOST_HITS = 400
// Number of files between two yields to the event loop.
const FILES_AT_ONCE = 1000

const GREP = [
  'grep',
  // Also searches new files. git refuses this if the user's settings make it search submodules.
  '--untracked',
  '--no-recurse-submodules',
  // Several searches run in parallel, and more threads for each would slow down the engine.
  '--threads=1',
  '-n',
  '-z',
  '-I',
  '-w',
  '-F',
]

export async function linesHolding(worktree: string, name: string): Promise<FoundLine[]> {
  // `-e` prevents a name from the change from being read as an option. One of git's options starts programs.
  const args = [...GREP, '-e', name, '--', ...READER_GLOBS]
  const output = await fewAtOnce(() =>
    git(worktree, args, { onFailure: 'output', timeoutMs: PATIENCE_MS, maxOutput: MAX_OUTPUT }),
  )
  const first = output.split('\n', MOST_HITS).join('\n')
  return parseLines(`${first}\n`).filter(({ path }) => !isSecretFile(path))
}

/** Returns a worktree's files by `foldedName`, without those that may contain secrets. */
export async function filesByName(worktree: string): Promise<ReadonlyMap<string, readonly string[]>> {
  const files = new Map<string, string[]>()
  const list = () => listWorkingFilesAsync(worktree, { timeoutMs: PATIENCE_MS }).catch(() => [])
  for (const [at, path] of (worktree ? await fewAtOnce(list) : []).entries()) {
    if (at % FILES_AT_ONCE === 0) await turn()
    if (isSecretFile(path)) continue
    addTo(files, foldedName(path), path)
  }
  return files
}

export const foldedName = (path: string) => folded(basename(path, extname(path)))

/** Removes the differences between naming styles: case, dashes and underscores. */
export const folded = (name: string) => name.toLowerCase().replace(/[-_]/g, '')

// A review starts dozens of searches, and several reviews may run at the same time.
const AT_ONCE = 4
let running = 0
const waiting: (() => void)[] = []
let lastStart: Promise<void> = Promise.resolve()

async function fewAtOnce<T>(search: () => Promise<T>): Promise<T> {
  if (running < AT_ONCE) running++
  else await new Promise<void>((start) => waiting.push(start))
  try {
    // Starting a process blocks the event loop, so handle other requests between two starts.
    lastStart = lastStart.then(() => turn())
    await lastStart
    return await search()
  } finally {
    const next = waiting.shift()
    if (next) next()
    else running--
  }
}
