import { expect, test } from 'vitest'
import { deliveryPrompt, reviewMessage } from '../../comments/agent-texts.ts'
import { newComment } from '../../comments/comment-rules.ts'
import { chatIn } from './chat.ts'

const codex = (role: string, ...texts: string[]) =>
  JSON.stringify({
    type: 'response_item',
    payload: { type: 'message', role, content: texts.map((text) => ({ type: 'text', text })) },
  })

test('returns the end of a conversation, without texts added by programs', () => {
  const lines = [
    codex('user', '# AGENTS.md instructions', '<environment_context>', 'Add a page'),
    codex('developer', 'Rules'),
    '{"role":"user"',
    JSON.stringify({ type: 'user', message: { role: 'user', content: [{ type: 'tool_result', content: 'output' }] } }),
    JSON.stringify({ type: 'assistant', message: { role: 'assistant', content: ' Done ' } }),
  ]
  expect(chatIn(lines.toReversed())).toBe('Person: Add a page\nAgent: Done')

  // Of a message sent by Quillo, only the user's words count.
  const plain = newComment('0a1b2c', { text: 'Why?', target: { file: 'a.ts' } }, '')
  const sent = [deliveryPrompt([plain]), reviewMessage([plain])].map((text) => codex('user', text))
  expect(chatIn(sent.toReversed())).toBe('Person: ## [0a1b2c] a.ts\n\nWhy?\nPerson: 1. a.ts — Why?  [0a1b2c]')

  // If the text were cut first, the rest of a key would no longer be recognized as one.
  const key = `ghp_${'a1B2'.repeat(9)}`
  expect(chatIn([codex('user', `${'x '.repeat(590)}${key}`)])).toMatch(/x \[hidden secret\]$/)

  let read = 0
  function* long() {
    for (let n = 100; n > 0; n--) {
      read++
      yield codex('user', `${n} ${'x'.repeat(2000)}`)
    }
  }
  const chat = chatIn(long())
  expect(chat).toHaveLength(8000)
  expect(chat).toMatch(/\nPerson: 99 x+\nPerson: 100 x+$/)
  expect(read).toBe(7)
})
