import { expect, test } from 'vitest'
import type { Question } from '../../../../common/records/comments.ts'
import { NOTHING_BEGUN, pick, questionAnswers, readAnswer } from './answers.ts'

const question = (labels: string[], multi?: true): Question => {
  return { text: 'Which?', options: labels.map((label) => ({ label })), ...(multi && { multi }) }
}

test('selects one option, or several with additional text', () => {
  const ask = { questions: [question(['a', 'b']), question(['x', 'y'], true)] }
  let begun = pick(ask, { picked: [], typed: ['mine'] }, 0, 'b')
  expect(questionAnswers(ask, begun)).toEqual(['b', ''])
  for (const label of ['y', 'x', 'y']) begun = pick(ask, begun, 1, label)
  expect(questionAnswers(ask, { ...begun, typed: [' own ', ' z '] })).toEqual(['own', 'x, z'])
  expect(questionAnswers(ask, { picked: [['a']], typed: [''] })).toEqual(['', ''])
  expect(questionAnswers(ask, NOTHING_BEGUN)).toEqual(['', ''])
})

test.each<[answer: string, question: Question, picked: string[], own: string]>([
  ['Yes, all', question(['Yes', 'Yes, all'], true), ['Yes, all'], ''],
  ['Yes, all, Yes, and some, more', question(['Yes', 'Yes, all'], true), ['Yes, all', 'Yes'], 'and some, more'],
  ['Yes, all', question(['Yes', 'all']), [], 'Yes, all'],
  ['Yesterday', question(['Yes'], true), [], 'Yesterday'],
])('%s', (answer, asked, picked, own) => {
  expect(readAnswer(asked, answer)).toEqual({ picked, own })
})
