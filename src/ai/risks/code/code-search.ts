import { dirname } from 'node:path/posix'
import { setImmediate as turn } from 'node:timers/promises'
import { groupBy } from '../../../../common/group-by.ts'
import { once } from '../../../../common/once.ts'
import type { FoundLine } from '../../../analysis/reading/search.ts'
import { quoted } from '../../../packs/contract.ts'
import { functionsOf } from '../../../packs/registry.ts'
import { memberName } from '../../../packs/shared/member-name.ts'
import { isCode } from '../../files/comment-styles.ts'
import { looksGenerated } from '../../files/file-kinds.ts'
import { notShipped, testsLast } from '../../files/shipped.ts'
import { readText } from '../../files/worktree-text.ts'
import { filesByName, folded, foldedName, linesHolding } from './git-searches.ts'
import { meantFunctions } from './meant-functions.ts'

/** Lines of a file, numbered from 1. `to` is the last one. */
export interface Lines {
  file: string
  from: number
  to: number
}

/** A function of a file. Its name includes its type: `Service.Place` for a Go method. */
export type Span = Pick<Lines, 'from' | 'to'> & { name: string }

/** Searches a worktree's code for one review. All parts share an instance, since it caches files and results. */
export interface CodeSearch {
  worktree: string
  /** Empty if `readText` returns no text for the file. */
  linesOf(path: string): readonly string[]
  spansOf(path: string): readonly Span[]
  /** Returns the function that contains a line. */
  around(path: string, line: number): Span | undefined
  /** Returns the lines up to `reach` away from this one, but not beyond its function. */
  near(path: string, line: number, reach: number): Lines
  /** Returns the first lines in source files that contain the name as a whole word. */
  linesWith(name: string): Promise<readonly FoundLine[]>
  definitionsOf(name: string, limit?: number): Promise<(Span & Lines)[]>
  /** Returns the function that a name near a line refers to, or undefined if it is ambiguous. */
  definitionMeant(name: string, near: { file: string; line: number } | undefined): Promise<(Span & Lines) | undefined>
  /** Returns the functions that a piece of a file's code calls, except for ambiguous ones. */
  calledBy(path: string, piece: string, line?: number): Promise<(Span & Lines)[]>
  /** Finds files that are named like something in the code, in any spelling: `create-order.py` for `createOrder`. */
  filesNamed(name: string, limit?: number): Promise<string[]>
  /** Returns the first file whose path ends with this one. */
  fileAt(path: string): Promise<string | undefined>
  callsOf(name: string, skip: ReadonlySet<string>, limit: number): Promise<FoundLine[]>
}

const SHORTEST_FILE_NAME = 4
// Generated files are marked in their first lines.
const FIRST_LINES = 5
// In characters, for all files together. Beyond that, files are read again each time.
const MOST_KEPT = 20_000_000

// A name in more files is too common to refer to one function.
const MOST_FILES = 40

const NAME = /^[A-Za-z_$][\w$]{2,}$/
const DEFINES = /^\s*(?:export\s+)?(?:async\s+)?(?:def|func|function|fn)\b/

export const isCalled = (name: string, text: string): boolean =>
  text.includes(name) && new RegExp(`(?<![\\w$])${quoted(name)}\\s*\\(`).test(text)

/** Returns the functions in a text. Each one ends where the next one begins. */
export function spans(path: string, text: string): Span[] {
  const lines = text.split('\n')
  return functionsOf(text, path).map(({ name, line: from }, at, all) => {
    let to = (all[at + 1]?.line ?? lines.length + 1) - 1
    // Comments before the next function belong to the next one.
    while (to > from && !isCode(path, lines[to - 1]!)) to--
    return { name, from, to }
  })
}

/** With '' as the worktree, the search finds nothing. */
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
  const meant = once(async () => {
    const files = new Set([...(await listing()).values()].flat())
    return meantFunctions(worktree, files, (path) => open(path).lines.join('\n'))
  })
  /** Whether a file's code is worth checking: it affects users, and isn't generated. */
  const isWritten = (path: string) =>
    !notShipped(path) && !looksGenerated(path, open(path).lines.slice(0, FIRST_LINES).join('\n'))

  async function calledBy(path: string, piece: string, line?: number): Promise<(Span & Lines)[]> {
    const found = (await meant()).calledBy(path, piece, line)
    return found.flatMap(({ file, fn }) => {
      const span = isWritten(file) ? spansOf(file).find(({ name }) => name === fn) : undefined
      return span ? { file, ...span } : []
    })
  }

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
        // A name may occur in hundreds of files.
        await turn()
        const isHit = (span: Span) => memberName(span.name) === short && lines.some(({ line }) => line === span.from)
        const span = spansOf(file).find(isHit)
        if (span) definitions.push({ file, ...span })
      }
      return definitions
    },

    calledBy,

    async definitionMeant(name, near) {
      const short = memberName(name)
      const hits = groupBy(NAME.test(short) ? await linesWith(short) : [], ({ path }) => path)
      const found: (Span & Lines)[] = []
      for (const file of [...hits.keys()].filter(isWritten).slice(0, MOST_FILES)) {
        await turn()
        found.push(...spansOf(file).flatMap((span) => (memberName(span.name) === short ? { file, ...span } : [])))
      }
      const exact = found.filter((each) => each.name === name)
      const pool = name !== short && exact.length > 0 ? exact : found
      if (near) {
        const [called] = await calledBy(near.file, `${name}(`, near.line)
        if (called) return called
        for (const isNear of [
          (file: string) => file === near.file,
          (file: string) => dirname(file) === dirname(near.file),
        ]) {
          const [one, ...others] = pool.filter(({ file }) => isNear(file))
          if (one) return others.length === 0 ? one : undefined
        }
      }
      return pool.length === 1 && hits.size <= MOST_FILES ? pool[0] : undefined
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
  // The text after the last line break isn't a line.
  if (lines.at(-1) === '') lines.pop()
  return { lines, spans: once(() => spans(path, text)) }
}
