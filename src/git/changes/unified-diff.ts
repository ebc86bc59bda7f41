import { oncePer } from '../../../common/once.ts'
import type { DiffFile, DiffHunk, DiffLine } from '../../../common/records/diff.ts'

/** A memory limit for text. Many short lines take far more than their characters. */
export interface Room {
  lines: number
  chars: number
}

export const ROOM_FOR_FILE: Readonly<Room> = { lines: 200_000, chars: 16 * 1024 * 1024 }
export const ROOM_FOR_ALL: Readonly<Room> = { lines: 1_000_000, chars: 128 * 1024 * 1024 }

/** Lines that exceed the limits are only counted. Subtracts the others from `room`. */
export function parseUnifiedDiff(text: string, room: Room = { ...ROOM_FOR_ALL }): DiffFile[] {
  const files: DiffFile[] = []
  let file: DiffFile | undefined
  let hunk: DiffHunk | undefined
  let oldNo = 0
  let newNo = 0
  let roomForFile = { ...ROOM_FOR_FILE }
  // Splitting a data file with short lines would take many times its size in memory.
  for (let at = 0, end = 0; at <= text.length; at = end + 1) {
    const next = text.indexOf('\n', at)
    end = next === -1 ? text.length : next
    const line = text.slice(at, end)
    // In a hunk, only the first character counts: a removed SQL comment looks like a file header.
    const mark = hunk && line[0]
    if (file && hunk && (mark === '+' || mark === '-' || mark === ' ')) {
      if (mark === '+') file.added++
      if (mark === '-') file.removed++
      if (file.cut || !take(line.length, roomForFile, room)) {
        file.cut = true
        continue
      }
      const entry: DiffLine = { t: mark, text: line.slice(1) }
      if (mark !== '+') entry.oldNo = oldNo++
      if (mark !== '-') entry.newNo = newNo++
      if (hunk.lines.push(entry) === 1) file.hunks.push(hunk)
    } else if (file && mark === '\\') {
      // "\ No newline at end of file"
      const last = hunk!.lines.at(-1)
      if (last && !file.cut) last.unended = true
    } else if (line.startsWith('diff --git ')) {
      file = fileOf(line)
      hunk = undefined
      roomForFile = { ...ROOM_FOR_FILE }
      files.push(file)
    } else if (file && line.startsWith('@@')) {
      const found = hunkOf(line)
      if (!found) continue
      hunk = found
      oldNo = hunk.oldStart
      newNo = hunk.newStart
    } else if (file && !hunk) {
      readHeader(file, line)
    }
  }
  return files
}

export const roomOf = ({ hunks }: DiffFile): Readonly<Room> => roomOfHunks(hunks)

const roomOfHunks = oncePer((hunks: readonly DiffHunk[]): Room => {
  const room = { lines: 0, chars: 0 }
  for (const { lines } of hunks) {
    room.lines += lines.length
    for (const line of lines) room.chars += sizeOf(line)
  }
  return room
})

/** Returns the text of an added or deleted file. */
export const textOf = ({ hunks }: Pick<DiffFile, 'hunks'>): string =>
  hunks.flatMap(({ lines }) => lines.map(({ text }) => text)).join('\n')

/** Includes the diff sign. */
const sizeOf = (line: DiffLine): number => line.text.length + 1

/** Removes lines that don't fit into `room`, and subtracts the others from it. */
export function fitted(file: DiffFile, room: Room): DiffFile {
  const { lines, chars } = roomOf(file)
  if (lines <= room.lines && chars <= room.chars) {
    room.lines -= lines
    room.chars -= chars
    return file
  }
  const hunks: DiffHunk[] = []
  for (const hunk of file.hunks) {
    const end = hunk.lines.findIndex((line) => !take(sizeOf(line), room))
    if (end !== 0) hunks.push(end === -1 ? hunk : { ...hunk, lines: hunk.lines.slice(0, end) })
    if (end !== -1) break
  }
  return { ...file, hunks, cut: true }
}

/** Subtracts a line from all `rooms`. Returns false if it doesn't fit into one of them. */
export function take(length: number, ...rooms: readonly Room[]): boolean {
  if (rooms.some(({ lines, chars }) => lines < 1 || chars < length)) return false
  for (const room of rooms) {
    room.lines--
    room.chars -= length
  }
  return true
}

function fileOf(header: string): DiffFile {
  // Both names are equal unless a rename follows, so the middle separates them.
  const names = header.slice('diff --git '.length)
  const path = plainName(names.slice(0, (names.length - 1) / 2)).slice('a/'.length)
  return { path, oldPath: path, status: 'modified', hunks: [], added: 0, removed: 0 }
}

/** The mode of a symbolic link, alone or after the ids of an unchanged mode. */
const LINK = /(^| )120000$/
const PROGRAM = '100755'

function readHeader(file: DiffFile, line: string): void {
  const [, what, name = ''] =
    /^(new file mode|deleted file mode|new mode|index|rename from|rename to|Binary files) (.*)$/s.exec(line) ?? []
  if (what && /mode|index/.test(what) && LINK.test(name)) file.link = true
  if (what === 'new file mode') file.status = 'added'
  else if (what === 'deleted file mode') file.status = 'deleted'
  else if (what === 'new mode') file.executable = name === PROGRAM
  else if (what === 'Binary files') file.binary = true
  else if (what === 'rename to') file.path = plainName(name)
  else if (what === 'rename from') {
    file.status = 'renamed'
    file.oldPath = plainName(name)
  }
}

const ESCAPES = new Map(Object.entries({ a: '\x07', b: '\b', t: '\t', n: '\n', v: '\v', f: '\f', r: '\r' }))

/** Removes the quotes and escapes that git adds to names with special characters. */
function plainName(name: string): string {
  if (!name.startsWith('"')) return name
  return name
    .slice(1, -1)
    .replace(/\\(?:([0-7]{3})|(.))/g, (_, code: string | undefined, letter: string) =>
      code ? String.fromCharCode(Number.parseInt(code, 8)) : (ESCAPES.get(letter) ?? letter),
    )
}

function hunkOf(header: string): DiffHunk | null {
  const match = /^@@ -(\d+)(?:,\d+)? \+(\d+)(?:,\d+)? @@/.exec(header)
  return match && { header, oldStart: Number(match[1]), newStart: Number(match[2]), lines: [] }
}
