import { closeSync, fstatSync, openSync, readSync, statSync } from 'node:fs'

/** Throws if the file can't be read. */
export function readPart(file: string, from: number, most: number): Buffer {
  const opened = openSync(file, 'r')
  try {
    const bytes = Buffer.allocUnsafe(Math.max(0, Math.min(most, fstatSync(opened).size - from)))
    return bytes.subarray(0, readSync(opened, bytes, 0, bytes.length, from))
  } finally {
    closeSync(opened)
  }
}

/** `most` is in bytes. `isCut`: the file has more text before this. */
export function readEnd(file: string, most: number): { text: string; isCut: boolean } {
  const start = Math.max(0, statSync(file).size - most)
  return { text: readPart(file, start, most).toString(), isCut: start > 0 }
}
