import { statSync } from 'node:fs'
import { attempt } from '../../../common/attempt.ts'
import { readPart } from '../../base/files/file-part.ts'

// Agents keep a conversation as JSON lines, up to hundreds of megabytes of them, and the engine reads them on its one event
// loop: a block at a time, and no line twice. All offsets count bytes. A transcript that can't be read has no lines.

/** How far a transcript was read. */
export interface ReadState {
  file: string
  next: number
}

const BLOCK = 2 ** 20
const LINE_FEED = 10
const NOTHING = Buffer.alloc(0)

/** To read a transcript's last `bytes` and what follows; undefined when it can't be read. The first line may be cut. */
export function nearEnd(file: string, bytes: number): ReadState | undefined {
  const size = sizeOf(file)
  return size === undefined ? undefined : { file, next: Math.max(0, size - bytes) }
}

/** Whether the transcript became shorter than what was read of it. `newLines` begins at its start then. */
export function wasRewritten({ file, next }: ReadState): boolean {
  const size = sizeOf(file)
  return size !== undefined && size < next
}

/** The whole lines that a transcript got since the last read. `state` moves along with them. */
export function* newLines(state: ReadState): Generator<string> {
  const size = sizeOf(state.file)
  if (size === undefined) return
  if (size < state.next) state.next = 0
  let begun: Buffer[] = []
  for (let at = state.next; at < size; ) {
    const block = readBlock(state.file, at, Math.min(BLOCK, size - at))
    if (block.length === 0) return
    at += block.length
    const end = block.lastIndexOf(LINE_FEED)
    if (end < 0) {
      begun.push(block)
      continue
    }
    const text = Buffer.concat([...begun, block.subarray(0, end)]).toString()
    begun = [block.subarray(end + 1)]
    state.next = at - (block.length - end - 1)
    yield* text.split('\n')
  }
}

/** A transcript's lines from the last one back, as many as are whole in its last `bytes`. */
export function* latestLines(file: string, bytes = Number.POSITIVE_INFINITY): Generator<string> {
  const size = sizeOf(file) ?? 0
  const start = Math.max(0, size - bytes)
  let ends: Buffer[] = []
  for (let at = size; at > start; ) {
    const length = Math.min(BLOCK, at - start)
    at -= length
    const block = readBlock(file, at, length)
    const cut = at === 0 ? -1 : block.indexOf(LINE_FEED)
    if (at > 0 && cut < 0) {
      ends.unshift(block)
      continue
    }
    const text = Buffer.concat([block.subarray(cut + 1), ...ends]).toString()
    ends = [block.subarray(0, Math.max(0, cut))]
    yield* text.split('\n').reverse()
  }
}

/** A transcript's first and last bytes as one text. */
export function headAndTail(file: string, head: number, tail: number): string {
  const start = Math.max(0, (sizeOf(file) ?? 0) - tail)
  return `${readBlock(file, 0, head)}\n${readBlock(file, start, tail)}`
}

const sizeOf = (file: string): number | undefined => attempt(() => statSync(file, { throwIfNoEntry: false })?.size)

/** As many of these bytes as there are. */
const readBlock = (file: string, at: number, length: number): Buffer =>
  attempt(() => readPart(file, at, length)) ?? NOTHING
