import { bySuffix, filesEnding } from '../../common/by-suffix.ts'
import { fileName } from '../kit/pieces/text.ts'
import { EXTS } from '../kit/pieces/vocabulary.ts'

/** A reference to a file or its lines. */
export interface FileRef {
  /** As written in the text, or relative to the worktree once the file is known. */
  path: string
  /** Starts at 1. Absent if the text names only the file. */
  line?: number
  /** The last line of a range. */
  end?: number
}

/** A reference with its position in a text. */
export interface RefMatch {
  at: number
  length: number
  ref: FileRef
}

// A citation in the format of some agents, or a possible path. Whether a path is a reference depends on the text after
// it.
const CANDIDATE = /【F:([^†【】\s]+)(?:†L(\d+)(?:-L(\d+))?)?】|[\w.@~+$/-]+/g
const LINE = String.raw`(?::(\d+)(?:[-–](\d+)|:\d+)?|#L(\d+)(?:C\d+)?(?:-L?(\d+)(?:C\d+)?)?)`
const LINE_BEHIND = new RegExp(`${LINE}(?![\\w/])`, 'y')
/** ", :20-25" and " and :502": more lines of the last file. */
const MORE_LINES = /((?:,\s*|,?\s+(?:and|or|&)\s+)):(\d+)(?:[-–](\d+))?(?![\w/:]|\.\d)/y

const RUNNING_PATH = /^\/?[^/]+(?:\/[^/]+)*$/
const SEGMENT = String.raw`[\w.@~+$-]+`
/** Folders of routes can have names such as "[id]" and "(shop)". */
const CODE_SEGMENT = String.raw`[\w.@~+$[(-][\w.@~+$[\]()-]*`
const wholePath = (segment: string) => new RegExp(`^(/?${segment}(?:/${segment})*)${LINE}?$`)
const WHOLE = wholePath(SEGMENT)
const WHOLE_CODE = wholePath(CODE_SEGMENT)

const FILE_ADDRESS = /^file:\/\//

/** Returns the references in a text, in order. Paths without a line number are skipped, so that prose stays prose. */
export function scanRefs(text: string): RefMatch[] {
  const found: RefMatch[] = []
  CANDIDATE.lastIndex = 0
  for (let next = CANDIDATE.exec(text); next; next = CANDIDATE.exec(text)) {
    const { 0: whole, 1: cited, index: at } = next
    if (cited) {
      const ref = refOf(cited, next[2], next[3])
      if (ref) found.push({ at, length: whole.length, ref })
      continue
    }
    const lines = matchAt(LINE_BEHIND, text, CANDIDATE.lastIndex)
    if (!lines || text[at - 1] === ':' || !RUNNING_PATH.test(whole)) continue
    CANDIDATE.lastIndex = LINE_BEHIND.lastIndex
    const ref = refOf(whole, lines[1] ?? lines[3], lines[2] ?? lines[4])
    if (!ref) continue
    found.push({ at, length: CANDIDATE.lastIndex - at, ref })
    for (let more = matchAt(MORE_LINES, text, CANDIDATE.lastIndex); more; ) {
      const start = more.index + more[1]!.length
      CANDIDATE.lastIndex = MORE_LINES.lastIndex
      found.push({ at: start, length: CANDIDATE.lastIndex - start, ref: refOf(whole, more[2], more[3])! })
      more = matchAt(MORE_LINES, text, CANDIDATE.lastIndex)
    }
  }
  return found
}

function matchAt(pattern: RegExp, text: string, at: number): RegExpExecArray | null {
  pattern.lastIndex = at
  return pattern.exec(text)
}

/** Parses a whole text as a reference: a link's address, or code between backticks. Doesn't require a line number. */
export function parseRef(text: string, fromCode: boolean): FileRef | undefined {
  const found = (fromCode ? WHOLE_CODE : WHOLE).exec(text.trim().replace(FILE_ADDRESS, ''))
  return found ? refOf(found[1]!, found[2] ?? found[4], found[3] ?? found[5]) : undefined
}

function refOf(path: string, first?: string, last?: string): FileRef | undefined {
  if (!isFile(path)) return undefined
  const line = Number(first ?? 0)
  const end = Number(last ?? 0)
  return { path, ...(line > 0 && { line, ...(end > line && { end }) }) }
}

/** Whether a name ends with a known file extension: "utils.ts" does, "order.total" and "process.env" don't. */
function isFile(path: string): boolean {
  const name = fileName(path)
  if (/^\.env(?:\.[\w-]+)?$/.test(name)) return true
  const ending = /\.([a-z][a-z\d]{0,9})$/i.exec(name)?.[1]?.toLowerCase()
  return ending !== undefined && ending !== 'env' && EXTS.has(ending)
}

/** Returns a short label, such as "app.py:10–20". */
export function refLabel({ path, line, end }: FileRef): string {
  return `${fileName(path)}${linesOf({ line, end })}`
}

/** Returns the line numbers, such as ":10–20"; empty without a line. */
export function linesOf({ line, end }: Pick<FileRef, 'line' | 'end'>): string {
  return line ? `:${line}${end ? `–${end}` : ''}` : ''
}

/** Returns the file of a change that a written path refers to. Undefined if there is none, or more than one. */
export function matchChanged(written: string, files: ReadonlySet<string>, root: string): string | undefined {
  const address = written.replace(FILE_ADDRESS, '')
  const inside = root && address.startsWith(`${root}/`) ? address.slice(root.length + 1) : address
  const path = inside.replace(/^(?:\.{1,2}\/)+/, '')
  if (files.has(path)) return path
  if (/^[/~]/.test(path)) return bySuffix(path, files) ?? undefined
  const found = filesEnding(path, files)
  return found.length === 1 ? found[0] : undefined
}
