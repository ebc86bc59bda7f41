import { basename, extname } from 'node:path/posix'
import { setImmediate as turn } from 'node:timers/promises'
import { addTo, groupBy } from '../../../../common/group-by.ts'
import { memberName } from '../../../analysis/calls/called-names.ts'
import { type FoundLine, parseLines } from '../../../analysis/reading/search.ts'
import { READER_GLOBS } from '../../../analysis/text/source-files.ts'
import { once } from '../../../base/once.ts'
import { isSecretFile } from '../../../base/secrets.ts'
import { listWorkingFilesAsync } from '../../../git/files/working-files.ts'
import { gitOutput } from '../../../git/run/run-git.ts'
import { quoted } from '../../../packs/contract.ts'
import { functionsOf } from '../../../packs/registry.ts'
import { testsLast } from '../../files/shipped.ts'
import { readText } from '../../files/worktree-text.ts'

/** Lines of a file, counted from 1; `to` is the last of them. */
export interface Lines {
  file: string
  from: number
  to: number
}

/** One function of a file, with its name as the language's reader gives it: `Service.Place` for a Go method. */
export type Span = Pick<Lines, 'from' | 'to'> & { name: string }

/** The code of a worktree as one review looks at it. It remembers what was read and found, so that all parts share it. */
export interface CodeSearch {
  worktree: string
  /** None for a file that `readText` gives no text of. */
  linesOf(path: string): readonly string[]
  spansOf(path: string): readonly Span[]
  /** The function that a line stands in. */
  around(path: string, line: number): Span | undefined
  /** The lines up to `reach` away from this one, as far as its function goes. */
  near(path: string, line: number, reach: number): Lines
  /** The first lines of source code that hold the name as a whole word. */
  linesWith(name: string): Promise<readonly FoundLine[]>
  definitionsOf(name: string, limit?: number): Promise<(Span & Lines)[]>
  /** Files called like something in the code, however each spells it: `create-order.py` for `createOrder`. */
  filesNamed(name: string, limit?: number): Promise<string[]>
  /** The first file whose path ends with this one. */
  fileAt(path: string): Promise<string | undefined>
  callsOf(name: string, skip: ReadonlySet<string>, limit: number): Promise<FoundLine[]>
}

const PATIENCE_MS = 5000
const MAX_OUTPUT = 8 * 1024 * 1024
const MOST_HITS = 400
const SHORTEST_FILE_NAME = 4
// So many files are listed before other requests are answered.
const FILES_AT_ONCE = 1000
// In characters, of all files together; those read when they are full are read again.
const MOST_KEPT = 20_000_000

const NAME = /^[A-Za-z_$][\w$]{2,}$/
const DEFINES = /^\s*(?:export\s+)?(?:async\s+)?(?:def|func|function|fn)\b/

/** Whether a text calls a function of this name. */
export const isCalled = (name: string, text: string): boolean =>
  text.includes(name) && new RegExp(`(?<![\\w$])${quoted(name)}\\s*\\(`).test(text)

/** The functions of a text: each goes on until the next one begins. */
export function spans(path: string, text: string): Span[] {
  const lines = text.split('\n')
  return functionsOf(text, path).map(({ name, line: from }, at, all) => {
    let to = (all[at + 1]?.line ?? lines.length + 1) - 1
    while (to > from && !lines[to - 1]!.trim()) to--
    return { name, from, to }
  })
}

/** Opens a worktree's code for one review; without a worktree there is none. */
export function searchCode(worktree: string): CodeSearch {
  const files = new Map<string, SourceFile>()
  let room = MOST_KEPT
  const open = (path: string) => {
    const known = files.get(path)
    if (known) return known
    const text = readText(worktree, path)
    const file = sourceFile(path, text)
    room -= text.length
    if (room > 0) files.set(path, file)
    return file
  }
  const spansOf = (path: string) => open(path).spans()
  const around = (path: string, line: number) => spansOf(path).findLast(({ from, to }) => from <= line && line <= to)

  const found = new Map<string, Promise<readonly FoundLine[]>>()
  const linesWith = (name: string) => {
    const lines = found.get(name) ?? (worktree ? grep(worktree, name) : Promise.resolve([]))
    found.set(name, lines)
    return lines
  }
  const listing = once(() => listFiles(worktree))

  return {
    worktree,
    linesOf: (path) => open(path).lines,
    spansOf,
    around,
    near(file, line, reach) {
      const { from = 1, to = Number.POSITIVE_INFINITY } = around(file, line) ?? {}
      return { file, from: Math.max(line - reach, from), to: Math.min(line + reach, to) }
    },
    linesWith,

    async definitionsOf(name, limit = 2) {
      const short = memberName(name)
      const definitions: (Span & Lines)[] = []
      const hits = NAME.test(short) ? await linesWith(short) : []
      const byFile = groupBy(hits, ({ path }) => path)
      for (const [file, lines] of testsLast(byFile, ([path]) => path)) {
        if (definitions.length === limit) break
        // A name may stand in hundreds of files.
        await turn()
        const isHit = (span: Span) => memberName(span.name) === short && lines.some(({ line }) => line === span.from)
        const span = spansOf(file).find(isHit)
        if (span) definitions.push({ file, ...span })
      }
      return definitions
    },

    async filesNamed(name, limit = 2) {
      const folded = folding(memberName(name))
      if (folded.length < SHORTEST_FILE_NAME) return []
      return testsLast((await listing()).get(folded) ?? [], (path) => path).slice(0, limit)
    },

    async fileAt(path) {
      const alike = (await listing()).get(foldedName(path)) ?? []
      return alike.find((file) => file === path || file.endsWith(`/${path}`))
    },

    async callsOf(name, skip, limit) {
      const short = memberName(name)
      const hits = NAME.test(short) ? await linesWith(short) : []
      const calls = hits.filter(({ path, text }) => !skip.has(path) && isCalled(short, text) && !DEFINES.test(text))
      return testsLast(calls, ({ path }) => path).slice(0, limit)
    },
  }
}

interface SourceFile {
  lines: readonly string[]
  spans(): readonly Span[]
}

function sourceFile(path: string, text: string): SourceFile {
  const lines = text.split('\n')
  // What follows the last line's end is no line.
  if (lines.at(-1) === '') lines.pop()
  return { lines, spans: once(() => spans(path, text)) }
}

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

async function grep(worktree: string, name: string): Promise<FoundLine[]> {
  // Behind `-e`, no name from a change can become an option: one of them starts programs.
  const args = [...GREP, '-e', name, '--', ...READER_GLOBS]
  const output = await inTurn(() => gitOutput(worktree, args, { timeoutMs: PATIENCE_MS, maxOutput: MAX_OUTPUT }))
  const first = output.split('\n', MOST_HITS).join('\n')
  return parseLines(`${first}\n`).filter(({ path }) => !isSecretFile(path))
}

/** All files, by their names as `folding` leaves them. */
async function listFiles(worktree: string): Promise<ReadonlyMap<string, readonly string[]>> {
  const files = new Map<string, string[]>()
  const list = () => listWorkingFilesAsync(worktree, { timeoutMs: PATIENCE_MS }).catch(() => [])
  for (const [at, path] of (worktree ? await inTurn(list) : []).entries()) {
    if (at % FILES_AT_ONCE === 0) await turn()
    if (isSecretFile(path)) continue
    addTo(files, foldedName(path), path)
  }
  return files
}

const foldedName = (path: string) => folding(basename(path, extname(path)))
const folding = (name: string) => name.toLowerCase().replace(/[-_]/g, '')

// A review asks for dozens of searches, and several reviews may run.
const AT_ONCE = 4
let running = 0
const waiting: (() => void)[] = []
let lastStart: Promise<void> = Promise.resolve()

async function inTurn<T>(search: () => Promise<T>): Promise<T> {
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
