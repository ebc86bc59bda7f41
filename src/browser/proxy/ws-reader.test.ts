import { expect, test } from 'vitest'
import { WsReader } from './ws-reader.ts'

const HEAD = 'HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\n\r\n'
const [CONTINUATION, TEXT, BINARY, PING] = [0, 1, 2, 9]

interface Written {
  isLast?: boolean
  isMasked?: boolean
}

function frame(kind: number, text: string, { isLast = true, isMasked = false }: Written = {}): Buffer {
  const payload = Buffer.from(text)
  const { length } = payload
  const head = Buffer.alloc(10)
  head[0] = kind + (isLast ? 0x80 : 0)
  head[1] = (isMasked ? 0x80 : 0) + (length < 126 ? length : length < 0x10000 ? 126 : 127)
  if (length >= 0x10000) head.writeBigUInt64BE(BigInt(length), 2)
  else if (length >= 126) head.writeUInt16BE(length, 2)
  const mask = Buffer.from(isMasked ? [1, 2, 3, 255] : [])
  const sent = isMasked ? payload.map((byte, at) => byte ^ mask[at % 4]!) : payload
  return Buffer.concat([head.subarray(0, length < 126 ? 2 : length < 0x10000 ? 4 : 10), mask, sent])
}

const open = { isLast: false }
const LARGE = 'x'.repeat(300_000)
const HALF = 'y'.repeat(200_000)

const STREAM = Buffer.concat([
  Buffer.from(HEAD),
  frame(TEXT, 'one'),
  frame(TEXT, 'zwölf', { isMasked: true }),
  frame(TEXT, 'in ', open),
  frame(PING, 'still there?'),
  frame(CONTINUATION, 'three ', open),
  frame(CONTINUATION, 'parts'),
  frame(BINARY, 'a picture', open),
  frame(CONTINUATION, 'its end'),
  frame(TEXT, LARGE),
  frame(TEXT, 'after a large one'),
  frame(TEXT, HALF, open),
  frame(CONTINUATION, HALF, open),
  frame(PING, ''),
  frame(CONTINUATION, 'the rest'),
  frame(TEXT, 'l'.repeat(1000)),
])

test.each([1, 7, 1000, 65_536, STREAM.length])(
  'reads whole texts out of pieces of %d bytes, but for large ones',
  (size) => {
    const texts: string[] = []
    const before = Buffer.from(STREAM)
    const reader = new WsReader((text) => texts.push(text), true)
    for (let at = 0; at < STREAM.length; at += size) reader.push(STREAM.subarray(at, at + size))
    expect(texts).toEqual(['one', 'zwölf', 'in three parts', 'after a large one', 'l'.repeat(1000)])
    expect(STREAM.equals(before)).toBe(true)
  },
)
