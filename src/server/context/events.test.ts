import { createServer, get } from 'node:http'
import { expect, onTestFinished, test } from 'vitest'
import { listen } from '../../../test/support/listen.ts'
import { createEventStreams } from './events.ts'

test('disconnects a page that has stopped reading before its events fill the memory', async () => {
  const { send, hasPages, streamTo } = createEventStreams()
  const server = createServer((_request, response) => {
    streamTo(response)
    response.flushHeaders()
  })
  const port = await listen(server)
  const asleep = get({ port, host: '127.0.0.1' }, (response) => response.pause()).on('error', () => {})
  onTestFinished(() => void asleep.destroy())
  await expect.poll(hasPages).toBe(true)

  const large = { session: 'a', error: 'x'.repeat(30_000_000) }
  for (let sent = 0; sent < 2; sent++) send('analysis-error', large)
  expect(hasPages()).toBe(true)
  for (let sent = 0; sent < 3; sent++) send('analysis-error', large)
  await expect.poll(hasPages).toBe(false)
})
