import { expect, test, vi } from 'vitest'
import {
  askJson,
  filesIn,
  NotJson,
  objectWith,
  parseJson,
  partialWalk,
  readStream,
  StoryError,
  storyError,
} from './answer.ts'

test.each([
  '{"a": 1}',
  '<think>{"a": 2}</think>\n{"a": 1}',
  '```json\n{"a": 1}\n```',
  'Here it is: {"a": 1}. Good luck!',
  '<Thinking>\n</Thinking>{"a": 1,\n}',
])('reads the object in %j', (answer) => {
  expect(parseJson(answer)).toEqual({ a: 1 })
})

test('asks once more when the answer is no JSON, and only then', async () => {
  const cut = vi.fn(async () => '{"a": 1')
  await expect(askJson(cut)).rejects.toThrow(NotJson)
  expect(cut).toHaveBeenCalledTimes(2)
  const refused = vi.fn(async () => {
    throw new StoryError('No credit')
  })
  await expect(askJson(refused)).rejects.toThrow('No credit')
  expect(refused).toHaveBeenCalledOnce()
  const answers = ['', '{"a": 1}']
  expect(await askJson(async () => answers.shift()!)).toEqual({ a: 1 })
  const others = ['{"answer": {"a": 1}}', '{"a": ""}']
  expect(await askJson(async () => others.shift()!, objectWith('a', 'b'))).toEqual({ a: '' })
})

test('words any failure as one short sentence', () => {
  expect(storyError(new StoryError('No credit'))).toBe('No credit')
  expect(storyError('x'.repeat(200))).toBe(`Couldn't write the story: ${'x'.repeat(134)}`)
})

test('reads the files of an answer, whatever else it holds', () => {
  const files = [
    { path: 'a.ts', role: ' Cart ', what: 'Adds `{x}`', link: 'b.ts', quote: '' },
    { path: 'b.ts', change: 'Adds y', why: 'So', source_kind: 'commit', source_ref: 'abc', quote: 'Said "so"' },
    { path: 3 },
    null,
  ]
  const read = [
    { path: 'a.ts', role: 'Cart', change: 'Adds `{x}`', why: '', link: 'b.ts' },
    {
      path: 'b.ts',
      role: '',
      change: 'Adds y',
      why: 'So',
      source: { kind: 'commit', ref: 'abc', quote: 'Said "so"' },
    },
  ]
  const answer = JSON.stringify({ files })
  expect(filesIn(answer)).toEqual(read)
  // One that was cut short still gives what it finished.
  expect(filesIn(answer.slice(0, answer.indexOf('3}')))).toEqual(read)
  expect(filesIn(JSON.stringify(files.slice(0, 2)))).toEqual(read)
  for (const other of ['', '[]', 'null', '{"files": "a.ts"}']) expect(filesIn(other)).toEqual([])
})

test('a walkthrough can be read after each character of its answer', () => {
  const steps = [{ file: 'a.ts', hunks: ['H0'], text: 'Opens "{" and \\ [' }, { file: 'b.ts' }]
  const answer = JSON.stringify({ intro: 'Say "hi"', steps, outro: 'Done' })
  const seen = new Set<string>()
  for (let length = 0; length <= answer.length; length++) seen.add(JSON.stringify(partialWalk(answer.slice(0, length))))
  const intro = 'Say "hi"'
  expect([...seen].map((text) => text && JSON.parse(text))).toEqual([
    undefined,
    { intro, steps: [] },
    { intro, steps: steps.slice(0, 1) },
    { intro, steps },
  ])
})

test('a streamed answer reads the same however it is cut into pieces', async () => {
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
