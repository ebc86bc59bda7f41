import { expect, test } from 'vitest'
import { readArgs } from './args.ts'

const read = (line: string, env = {}) => {
  const { command, flags, rest, images, questions, port } = readArgs(line ? line.split(' ') : [], env)
  return { command, flags: Object.fromEntries(flags), rest, images, questions, port }
}
const nothing = { command: 'up', flags: {}, rest: [], images: [], questions: [], port: 4317 }

test.each([
  ['', {}],
  ['--open', { flags: { open: true } }],
  ['help', { command: 'help' }],
  ['-h', { command: 'help' }],
  ['add --help', { command: 'help', flags: { help: true } }],
  ['--version', { command: 'version', flags: { version: true } }],
  ['up repo -v --open', { flags: { open: true }, rest: ['repo'] }],
  ['hook --later claude', { command: 'hook', flags: { later: true }, rest: ['claude'] }],
  ['up --open repo', { flags: { open: true }, rest: ['repo'] }],
  [
    'reply 1a --note --agent codex --agent cursor',
    { command: 'reply', flags: { note: true, agent: 'cursor' }, rest: ['1a'] },
  ],
  ['reply 1a --note=--a=b --json=yes', { command: 'reply', flags: { note: '--a=b', json: 'yes' }, rest: ['1a'] }],
  ['reply 1a --note=a=b --image=c.png', { command: 'reply', flags: { note: 'a=b' }, rest: ['1a'], images: ['c.png'] }],
  ['share --image a.png::Before --image --odd', { command: 'share', images: ['a.png::Before', '--odd'] }],
  ['ask --option A --header --multi', { command: 'ask', flags: { option: 'A', header: true, multi: true } }],
  [
    'ask --question Which? --option A::first::dropped --option B:: --header Pick --multi --question --why',
    {
      command: 'ask',
      questions: [
        {
          text: 'Which?',
          header: 'Pick',
          multi: true,
          options: [{ label: 'A', description: 'first' }, { label: 'B' }],
        },
        { text: '--why', options: [] },
      ],
    },
  ],
])('parses "%s"', (line, expected) => {
  expect(read(line)).toEqual({ ...nothing, ...expected })
})

test('never uses an empty argument as the value of an option', () => {
  const args = readArgs(['share', '--note', '', '--image', ''], {})
  expect([args.flag('note'), args.flag('image'), args.images, args.rest]).toEqual([undefined, undefined, [], ['', '']])
})

test('takes the port from --port, the environment or the default, in this order', () => {
  const env = { QUILLMAP_PORT: '5000' }
  expect(read('--port 0', env).port).toBe(0)
  expect(read('--port', env).port).toBe(5000)
  expect(read('', { QUILLMAP_PORT: '' }).port).toBe(4317)
})
