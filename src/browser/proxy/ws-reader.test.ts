import { expect, test } from 'vitest'
import { textFrame, WsReader } from './ws-reader.ts'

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

const PIECES = [77, 1000, 65_536, STREAM.length]

test.each(PIECES)('reads all texts except large ones from chunks of %d bytes, and passes everything on', (size) => {
  const texts: string[] = []
  const passed: Buffer[] = []
  const reader = new WsReader(
    (text) => texts.push(text),
    true,
    (bytes) => passed.push(Buffer.from(bytes)),
  )
  for (let at = 0; at < STREAM.length; at += size) reader.push(STREAM.subarray(at, at + size))
  expect(texts).toEqual(['one', 'zwölf', 'in three parts', 'after a large one', 'l'.repeat(1000)])
  expect(Buffer.concat(passed).equals(STREAM)).toBe(true)
})

test.each(PIECES)('withholds messages, and inserts others between them, in chunks of %d bytes', (size) => {
  const passed: string[] = []
  const listener = new WsReader((text) => passed.push(text), true)
  const reader = new WsReader(
    (text) => {
      if (text === 'after a large one') reader.insert(textFrame('before it', true))
      return text !== 'one'
    },
    true,
    (bytes) => listener.push(bytes),
  )
  for (let at = 0; at < STREAM.length; at += size) {
    reader.push(STREAM.subarray(at, at + size))
    reader.insert(textFrame('m'.repeat(200), false))
  }
  const others = passed.filter((text) => !text.startsWith('m'))
  expect(others).toEqual(['zwölf', 'in three parts', 'before it', 'after a large one', 'l'.repeat(1000)])
  expect(passed).toHaveLength(others.length + Math.ceil(STREAM.length / size))
})

test('passes a refused upgrade on unchanged', () => {
  let passed = ''
  const reader = new WsReader(
    () => {},
    true,
    (bytes) => {
      passed += String(bytes)
    },
  )
  for (const piece of ['HTTP/1.1 404 Not ', 'Found\r\n\r\n', 'No such ', 'page']) reader.push(Buffer.from(piece))
  expect(passed).toBe('HTTP/1.1 404 Not Found\r\n\r\nNo such page')
})
