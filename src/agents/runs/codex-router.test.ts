import { expect, test } from 'vitest'
import { takeFrames } from './codex-router.ts'

function frame(body: string): Buffer {
  const length = Buffer.alloc(4)
  length.writeUInt32LE(Buffer.byteLength(body))
  return Buffer.concat([length, Buffer.from(body)])
}

test('returns complete frames in order, and the start of the next one', () => {
  const bytes = Buffer.concat([frame('{"a":"ä"}'), frame('no json'), frame('null'), frame('{"b":1}')])
  expect(takeFrames(bytes)).toEqual({ frames: [{ a: 'ä' }, {}, {}, { b: 1 }], rest: Buffer.alloc(0) })
  expect(takeFrames(bytes.subarray(0, 16))).toEqual({ frames: [{ a: 'ä' }], rest: bytes.subarray(14, 16) })
})
