import { closeSync, lstatSync, openSync, readlinkSync, readSync } from 'node:fs'
import { join } from 'node:path'
import type { DiffFile, DiffLine } from '../../../common/records/diff.ts'
import { isCode } from '../files/hidden-text.ts'
import { withoutZeros } from '../files/zeros.ts'
import { ROOM_FOR_FILE, type Room, take } from './unified-diff.ts'

// Git treats larger files as binary, too.
const MOST_BYTES = 512 * 1024 * 1024
const BYTES_AT_ONCE = 1024 * 1024
const LINE_FEED = 10
// Replaces bytes that aren't UTF-8. A file can't be opened by such a name.
const UNREADABLE = '\ufffd'

/** Returns null if the path is gone, or neither a file nor a link. */
export function untrackedFile(repo: string, path: string, room: Room): DiffFile | null {
  const file: DiffFile = { path, oldPath: null, status: 'added', hunks: [], added: 0, removed: 0, untracked: true }
  const place = join(repo, path)
  try {
    const stat = lstatSync(place)
    // Git stores a link as the path that it points to.
    if (stat.isSymbolicLink()) {
      return withLines({ ...file, link: true }, { lines: [readlinkSync(place)], count: 1 })
    }
    if (!stat.isFile()) return null
    if (stat.size > MOST_BYTES) return { ...file, cut: true }
    const text = readText(place, stat.size, room, isCode(path))
    return text ? withLines(file, text) : { ...file, binary: true }
  } catch (error) {
    const isGone = (error as NodeJS.ErrnoException).code === 'ENOENT' && !path.includes(UNREADABLE)
    return isGone ? null : { ...file, cut: true }
  }
}

interface Text {
  /** As many as fit. */
  lines: string[]
  /** The number of all lines. */
  count: number
}

function withLines(file: DiffFile, { lines, count }: Text): DiffFile {
  const added = lines.map((text, at): DiffLine => ({ t: '+', text, newNo: at + 1 }))
  const hunk = { header: `@@ -0,0 +1,${count} @@`, oldStart: 0, newStart: 1, lines: added }
  return { ...file, hunks: lines.length > 0 ? [hunk] : [], added: count, ...(lines.length < count && { cut: true }) }
}

/** Returns null for a binary file. Source files are always read as text. */
function readText(place: string, size: number, room: Room, isCode: boolean): Text | null {
  const start: Buffer[] = []
  let done = 0
  let count = 0
  let last: number | undefined
  for (const part of partsOf(place, size)) {
    if (!isCode && part.includes(0)) return null
    for (const byte of part) if (byte === LINE_FEED) count++
    if (done < ROOM_FOR_FILE.chars) start.push(part)
    done += part.length
    last = part.at(-1)
  }
  if (last !== LINE_FEED) count++
  return { lines: firstLines(withoutZeros(Buffer.concat(start).toString()), count, room), count }
}

function* partsOf(place: string, size: number): Generator<Buffer> {
  const opened = openSync(place, 'r')
  try {
    for (let left = size; left > 0; ) {
      const part = Buffer.allocUnsafe(Math.min(left, BYTES_AT_ONCE))
      const read = readSync(opened, part)
      if (read === 0) return
      left -= read
      yield part.subarray(0, read)
    }
  } finally {
    closeSync(opened)
  }
}

function firstLines(text: string, count: number, room: Room): string[] {
  const lines: string[] = []
  const own = { ...ROOM_FOR_FILE }
  for (let at = 0; lines.length < count; ) {
    const next = text.indexOf('\n', at)
    const line = text.slice(at, next === -1 ? undefined : next)
    if (!take(line.length + 1, own, room)) break
    lines.push(line)
    at = next + 1
  }
  return lines
}
