import { expect, test } from 'vitest'
import { scanQuestions } from './questions.ts'

const at = '2030-01-01T00:00:00.000Z'
const lines = (...entries: object[]) => entries.map((entry) => JSON.stringify({ timestamp: at, ...entry }))
const codexSays = (text: string) => ({
  type: 'response_item',
  payload: { type: 'message', role: 'user', content: [{ type: 'input_text', text }] },
})
const claudeHears = (content: unknown, more: object = {}) => ({
  type: 'user',
  message: { role: 'user', content },
  ...more,
})
const result = (callId: string, content: unknown) => [{ type: 'tool_result', tool_use_id: callId, content }]

test("finds Codex's questions, and the answers given in its app", () => {
  const input = {
    questions: [{ title: 'Which?', options: ['A', { label: 'B', description: 'b' }, {}] }, { question: 'Why?' }, {}],
  }
  const call = {
    type: 'function_call',
    name: 'request_user_input_async',
    call_id: 'c1',
    arguments: JSON.stringify(input),
  }
  const entry = (nth: number, answer: string) => ({
    questionItemId: JSON.stringify(['request_user_input_async', 'c1', nth]),
    answer,
  })
  const block = `<send_user_message_question_reply>\n${JSON.stringify([entry(0, 'A'), { questionItemId: '?' }, entry(1, 'So')])}\n</send_user_message_question_reply>`
  expect(
    scanQuestions([
      ...lines(
        { type: 'response_item', payload: call },
        { type: 'response_item', payload: { ...call, arguments: '{' } },
      ),
      ...lines(codexSays(block), { type: 'event_msg', payload: { type: 'user_message', message: block } }),
      '{"type":"response_item","AskUserQuestion',
    ]),
  ).toEqual({
    asked: [
      {
        callId: 'c1',
        at,
        questions: [
          { text: 'Which?', options: [{ label: 'A' }, { label: 'B', description: 'b' }] },
          { text: 'Why?', options: [] },
        ],
      },
    ],
    answered: [{ callId: 'c1', at, text: 'A\nSo' }],
    typed: [],
  })
})

test("finds Claude Code's questions, and how they were settled in its terminal", () => {
  const question = { question: 'Which?', header: 'Way', multiSelect: true, options: [{ label: 'A', description: '' }] }
  const content = [
    { type: 'text', text: 'Well' },
    { type: 'tool_use', name: 'AskUserQuestion', id: 'toolu_1', input: { questions: [question] } },
  ]
  const found = scanQuestions(
    lines(
      { type: 'assistant', message: { content } },
      claudeHears(result('toolu_1', 'User has answered'), { toolUseResult: { answers: { 'Which?': 'A', Why: 'So' } } }),
      claudeHears(result('toolu_0', [{ type: 'text', text: "The user doesn't want to proceed" }])),
      claudeHears(result('toolu_2', 'The output of some other tool')),
    ),
    ['toolu_0'],
  )
  expect(found.asked).toEqual([
    { callId: 'toolu_1', at, questions: [{ text: 'Which?', header: 'Way', multi: true, options: [{ label: 'A' }] }] },
  ])
  expect(found.answered).toEqual([
    { callId: 'toolu_1', at, text: 'A\nSo' },
    { callId: 'toolu_0', at, text: '' },
  ])
})

test('returns only messages that the user has typed', () => {
  const typed = (...entries: object[]) => scanQuestions(lines(...entries)).typed.map(({ text }) => text)
  expect(
    typed(
      { type: 'event_msg', payload: { type: 'user_message', message: ' Go on \n' } },
      {
        type: 'event_msg',
        payload: { type: 'item_completed', item: { type: 'UserMessage', content: [{ text: 'So' }] } },
      },
      claudeHears('Take A'),
      claudeHears([
        { type: 'text', text: 'Take' },
        { type: 'text', text: 'B' },
      ]),
    ),
  ).toEqual(['Go on', 'So', 'Take A', 'Take\nB'])
  expect(
    typed(
      claudeHears('Take A', { isMeta: true }),
      claudeHears([{ type: 'text', text: 'Take' }, { type: 'image' }]),
      ...[
        'Review: 1. a.ts [0a1b2c]',
        '[Request interrupted by user]',
        '<command-name>/clear</command-name>',
        '<environment_context>',
        '# AGENTS.md instructions for /w',
        ' ',
      ].map((text) => claudeHears(text)),
    ),
  ).toEqual([])
})
