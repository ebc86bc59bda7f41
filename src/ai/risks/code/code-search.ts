import { setImmediate as turn } from 'node:timers/promises'
import { groupBy } from '../../../../common/group-by.ts'
import type { FoundLine } from '../../../analysis/reading/search.ts'
import { once } from '../../../base/once.ts'
import { quoted } from '../../../packs/contract.ts'
import { functionsOf } from '../../../packs/registry.ts'
import { memberName } from '../../../packs/shared/member-name.ts'
import { testsLast } from '../../files/shipped.ts'
import { readText } from '../../files/worktree-text.ts'
import { filesByName, folded, foldedName, linesHolding } from './git-searches.ts'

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

const SHORTEST_FILE_NAME = 4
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
    const lines = found.get(name) ?? (worktree ? linesHolding(worktree, name) : Promise.resolve([]))
    found.set(name, lines)
    return lines
  }
  const listing = once(() => filesByName(worktree))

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
      const wanted = folded(memberName(name))
      if (wanted.length < SHORTEST_FILE_NAME) return []
      return testsLast((await listing()).get(wanted) ?? [], (path) => path).slice(0, limit)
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
