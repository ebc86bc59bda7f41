import { basename, extname } from 'node:path/posix'
import { setImmediate as turn } from 'node:timers/promises'
import { addTo } from '../../../../common/group-by.ts'
import { type FoundLine, parseLines } from '../../../analysis/reading/search.ts'
import { READER_GLOBS } from '../../../analysis/text/source-files.ts'
import { isSecretFile } from '../../../base/secrets.ts'
import { listWorkingFilesAsync } from '../../../git/files/working-files.ts'
import { gitPartialOutput } from '../../../git/run/run-git.ts'

const PATIENCE_MS = 5000
const MAX_OUTPUT = 8 * 1024 * 1024
const MOST_HITS = 400
// So many files are listed before other requests are answered.
const FILES_AT_ONCE = 1000

const GREP = [
  'grep',
  // New files too: git refuses to look into them where somebody's settings have it look into submodules.
  '--untracked',
  '--no-recurse-submodules',
  // Several searches run side by side: more threads for each would only take the processors from the engine.
  '--threads=1',
  '-n',
  '-z',
  '-I',
  '-w',
  '-F',
]

/** The first lines of source code that hold a name as a whole word. */
export async function linesHolding(worktree: string, name: string): Promise<FoundLine[]> {
  // Behind `-e`, no name from a change can become an option: one of them starts programs.
  const args = [...GREP, '-e', name, '--', ...READER_GLOBS]
  const output = await fewAtOnce(() =>
    gitPartialOutput(worktree, args, { timeoutMs: PATIENCE_MS, maxOutput: MAX_OUTPUT }),
  )
  const first = output.split('\n', MOST_HITS).join('\n')
  return parseLines(`${first}\n`).filter(({ path }) => !isSecretFile(path))
}

/** All files of a worktree, by their folded names; none without a worktree. */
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

/** A name without what tells one way of writing it from another. */
export const folded = (name: string) => name.toLowerCase().replace(/[-_]/g, '')

// A review asks for dozens of searches, and several reviews may run.
const AT_ONCE = 4
let running = 0
const waiting: (() => void)[] = []
let lastStart: Promise<void> = Promise.resolve()

async function fewAtOnce<T>(search: () => Promise<T>): Promise<T> {
  if (running < AT_ONCE) running++
  else await new Promise<void>((start) => waiting.push(start))
  try {
    // The engine stands still while it starts a program, longer on a busy machine: others are answered between two starts.
    lastStart = lastStart.then(() => turn())
    await lastStart
    return await search()
  } finally {
    const next = waiting.shift()
    if (next) next()
    else running--
  }
}
