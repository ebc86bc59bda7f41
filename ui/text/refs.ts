import { bySuffix, filesEnding } from '../../common/by-suffix.ts'
import { fileName } from '../kit/pieces/text.ts'
import { EXTS } from '../kit/pieces/vocabulary.ts'

/** A place in a file, as a text names it. */
export interface FileRef {
  /** As written, or the worktree's own path once that is known. */
  path: string
  /** From 1; absent when the text names the file alone. */
  line?: number
  /** The last line, when there are several. */
  end?: number
}

/** A place found in running text, and which part of the text names it. */
export interface RefMatch {
  at: number
  length: number
  ref: FileRef
}

// A cite as some agents write it, or the characters of a path. What stands behind a path decides whether it is a place.
const CANDIDATE = /【F:([^†【】\s]+)(?:†L(\d+)(?:-L(\d+))?)?】|[\w.@~+$/-]+/g
const LINE = String.raw`(?::(\d+)(?:[-–](\d+)|:\d+)?|#L(\d+)(?:C\d+)?(?:-L?(\d+)(?:C\d+)?)?)`
const LINE_BEHIND = new RegExp(`${LINE}(?![\\w/])`, 'y')
/** ", :20-25" and " and :502": further lines of the file that was just named. */
const MORE_LINES = /((?:,\s*|,?\s+(?:and|or|&)\s+)):(\d+)(?:[-–](\d+))?(?![\w/:]|\.\d)/y

const RUNNING_PATH = /^\/?[^/]+(?:\/[^/]+)*$/
const SEGMENT = String.raw`[\w.@~+$-]+`
/** Folders of routes are named "[id]" and "(shop)". */
const CODE_SEGMENT = String.raw`[\w.@~+$[(-][\w.@~+$[\]()-]*`
const wholePath = (segment: string) => new RegExp(`^(/?${segment}(?:/${segment})*)${LINE}?$`)
const WHOLE = wholePath(SEGMENT)
const WHOLE_CODE = wholePath(CODE_SEGMENT)

const FILE_ADDRESS = /^file:\/\//

/** The places that a text names, in order. Only a path with a line is one: prose that names a file stays prose. */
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

/** The place that a whole text means which is known to be a path: a link's address, or code between backticks. */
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

/** It has an ending that people mean when they name a file: "utils.ts" has, "order.total" and "process.env" are code. */
function isFile(path: string): boolean {
  const name = fileName(path)
  if (/^\.env(?:\.[\w-]+)?$/.test(name)) return true
  const ending = /\.([a-z][a-z\d]{0,9})$/i.exec(name)?.[1]?.toLowerCase()
  return ending !== undefined && ending !== 'env' && EXTS.has(ending)
}

/** "app.py:10–20" */
export function refLabel({ path, line, end }: FileRef): string {
  return `${fileName(path)}${linesOf({ line, end })}`
}

/** ":10–20"; empty without a line. */
export function linesOf({ line, end }: Pick<FileRef, 'line' | 'end'>): string {
  return line ? `:${line}${end ? `–${end}` : ''}` : ''
}

/** The file of a change that a written path means; undefined when it is none of them, or could be several. */
export function matchChanged(written: string, files: ReadonlySet<string>, root: string): string | undefined {
  const address = written.replace(FILE_ADDRESS, '')
  const inside = root && address.startsWith(`${root}/`) ? address.slice(root.length + 1) : address
  const path = inside.replace(/^(?:\.{1,2}\/)+/, '')
  if (files.has(path)) return path
  if (/^[/~]/.test(path)) return bySuffix(path, files) ?? undefined
  const found = filesEnding(path, files)
  return found.length === 1 ? found[0] : undefined
}
