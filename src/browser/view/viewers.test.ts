import { PassThrough } from 'node:stream'
import { expect, test } from 'vitest'
import { Viewers } from './viewers.ts'

test("skips pictures for a slow viewer, but sends the latest one, and doesn't delay others", async () => {
  const viewers = new Viewers()
  const [slow, fast] = [new PassThrough({ highWaterMark: 1 }), new PassThrough()]
  for (const viewer of [slow, fast]) viewers.add(viewer)
  for (const picture of ['1', '2', '3']) viewers.show(Buffer.from(picture))
  viewers.tell(Buffer.from(' state '))
  const seen: string[] = []
  fast.on('data', (piece) => seen.push(String(piece)))
  await expect.poll(() => seen.join('')).toBe('123 state ')
  const read: string[] = []
  slow.on('data', (piece) => read.push(String(piece)))
  await expect.poll(() => read.join('')).toBe('1 state 3')
  viewers.show(Buffer.from('4'))
  viewers.end()
  await expect.poll(() => slow.readableEnded).toBe(true)
  expect(read.join('')).toBe('1 state 34')
})
