import { expect, test } from 'vitest'
import { cleanFeedback } from './feedback.ts'
import { AccountError } from './sign-in/account-error.ts'

const PNG = Buffer.from('89504e470d0a1a0a', 'hex').toString('base64')
const GIF = Buffer.from('GIF89a').toString('base64')

test('keeps only the message, the screenshot and the permitted context', () => {
  const note = {
    message: ' The map is empty. ',
    kind: 'bug',
    contactOk: 1,
    screenshot: { data: `data:image/png;base64,${PNG}`, text: 'yes', file: 'a.png' },
    context: { view: 'map', panel: 'My Panel', windowW: 1440, windowH: 900.5, appVersion: '1.2.3', repo: 'shop' },
    path: '/home/ann/shop',
  }
  expect(cleanFeedback(note)).toEqual({
    message: 'The map is empty.',
    kind: 'bug',
    contactOk: false,
    screenshot: { data: PNG, text: 'hidden' },
    context: { view: 'map', windowW: 1440, appVersion: '1.2.3' },
  })
  const plain = { message: 'a'.repeat(10_000), kind: null, contactOk: true, screenshot: null, context: {} }
  expect(cleanFeedback({ ...plain, kind: 'Bug', screenshot: 'x', context: ['map'] })).toEqual(plain)
})

test.each([
  ['moonshotai/kimi-k2.6', true],
  ['qwen2.5-coder:7b', true],
  ['HTTP://models.example.com', false],
  ['localhost:11434', false],
  ['127.0.0.1:11434', false],
])('includes the model %s: %s', (aiModel, isModel) => {
  expect(cleanFeedback({ message: 'a', context: { aiModel } }).context).toEqual(isModel ? { aiModel } : {})
})

test.each([
  [{ message: '  ' }, 'Write something first.'],
  [{ message: 'a'.repeat(10_001) }, 'Keep it under 10,000 characters.'],
  [{ screenshot: { data: 'no picture' } }, 'The screenshot is unreadable. Remove it and try again.'],
  [{ screenshot: { data: GIF } }, 'The screenshot must be a PNG or JPEG.'],
  [
    { screenshot: { data: PNG.slice(0, 8).padEnd(6_000_004, 'A') } },
    'The screenshot is too big. Remove it and try again.',
  ],
])('rejects an invalid note: case %#', (note, reason) => {
  expect(() => cleanFeedback({ message: 'a', ...note })).toThrow(new AccountError(reason))
})
