import { expect, test, vi } from 'vitest'
import { readStream } from './completion.ts'

test('reads a streamed answer, however it is split into chunks', async () => {
  const usage = { prompt_tokens: 3 }
  const events = ['ü "', '', '{ü}'].map(
    (content) => `data: ${JSON.stringify({ choices: [{ delta: { content } }] })}\n\n`,
  )
  const bytes = Buffer.from(`: working\n\n${events.join('')}data: ${JSON.stringify({ usage })}\n\ndata: [DONE]\n\n`)
  for (const size of [1, 7, bytes.length]) {
    const pieces = Array.from({ length: Math.ceil(bytes.length / size) }, (_, at) =>
      bytes.subarray(at * size, (at + 1) * size),
    )
    const heard = vi.fn()
    const answer = new Response(ReadableStream.from(pieces) as ReadableStream)
    expect(await readStream(answer, heard)).toEqual({ choices: [{ message: { content: 'ü "{ü}' } }], usage })
    expect(heard.mock.calls).toEqual([['ü "'], ['ü "{ü}']])
  }
})
