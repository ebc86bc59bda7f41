import type { IncomingMessage } from 'node:http'
import { Readable } from 'node:stream'
import { expect, test } from 'vitest'
import { body, TooLarge } from './http.ts'

test('reads a body as an object or a list, and as an empty object if it is anything else', async () => {
  const read = (text: string) => body(Readable.from([Buffer.from(text)]) as IncomingMessage, 10)
  expect((await read('{"a":"b"}')).a).toBe('b')
  expect(await read('[1]')).toEqual([1])
  for (const text of ['', '42', 'null', '{"a":']) expect(await read(text)).toEqual({})
  await expect(read('{"a":"bcd"}')).rejects.toThrow(TooLarge)
})
