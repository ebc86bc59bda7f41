import { statSync } from 'node:fs'
import { attempt } from '../../../common/attempt.ts'
import { readPart } from '../../base/files/file-part.ts'

// Transcripts have up to hundreds of megabytes and are read on the main thread: block by block, and each line only
// once. All offsets are in bytes. A transcript that can't be read has no lines.

/** The read position in a transcript. */
export interface ReadState {
  file: string
  next: number
}

const BLOCK = 2 ** 20
const LINE_FEED = 10
const NOTHING = Buffer.alloc(0)

/**
 * Returns the position from which to read the last `bytes` of a transcript, or undefined if it can't be read. The first
 * line may be incomplete.
 */
export function nearEnd(file: string, bytes: number): ReadState | undefined {
  const size = sizeOf(file)
  return size === undefined ? undefined : { file, next: Math.max(0, size - bytes) }
}

/** Whether the transcript is shorter than the part that was read. `newLines` then starts at its beginning. */
export function wasRewritten({ file, next }: ReadState): boolean {
  const size = sizeOf(file)
  return size !== undefined && size < next
}

/** Returns the complete lines since the last read, and moves `state` forward. */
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

/** Returns the complete lines in the last `bytes` of a transcript, latest first. */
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

export function headAndTail(file: string, head: number, tail: number): string {
  const start = Math.max(0, (sizeOf(file) ?? 0) - tail)
  return `${readBlock(file, 0, head)}\n${readBlock(file, start, tail)}`
}

const sizeOf = (file: string): number | undefined => attempt(() => statSync(file, { throwIfNoEntry: false })?.size)

/** Returns fewer bytes at the end of the file, and none if it can't be read. */
const readBlock = (file: string, at: number, length: number): Buffer =>
  attempt(() => readPart(file, at, length)) ?? NOTHING
