import { expect, test } from 'vitest'
import { html } from '../kit/markup/html.ts'
import { inlineHtml, lineHtml, plainText } from './inline.ts'
import { type FileRef, refLabel } from './refs.ts'

const place = (ref: FileRef) => html`<i>${refLabel(ref)}</i>`
const inline = (text: string) => inlineHtml(text, place).text

test.each([
  ['a < b & **bold** _slanted_ ~~gone~~', 'a &lt; b &amp; <strong>bold</strong> <em>slanted</em> <s>gone</s>'],
  ['snake_case_name, user__name__in, 2 * 3 * 4', 'snake_case_name, user__name__in, 2 * 3 * 4'],
  ['**`a*b`** in ***src/a.ts:3***', '<strong><code>a*b</code></strong> in <em><strong><i>a.ts:3</i></strong></em>'],
  ['`src/a.ts` and `[a](b)`', '<i>a.ts</i> and <code>[a](b)</code>'],
  ['[the *plan*](src/a.ts#L3)', '<i>a.ts:3</i>'],
  [
    '[x](notes) ![](shots/a.png)',
    '<span class="mdref" title="notes">x</span> <span class="mdref" title="shots/a.png">a.png</span>',
  ],
  ['[b <i>](javascript:alert)', '<span class="mdref" title="javascript:alert">b &lt;i&gt;</span>'],
])('renders %j as %s', (text, markup) => {
  expect(inline(text)).toBe(markup)
})

test('links only web addresses, without trailing punctuation and without access to the page', () => {
  const link = (address: string, words = address) =>
    `<a href="${address}" target="_blank" rel="noopener noreferrer">${words}</a>`
  expect(inline('(https://a.b/_c_?d=1). **See https://a.b**')).toBe(
    `(${link('https://a.b/_c_?d=1')}). <strong>See ${link('https://a.b')}</strong>`,
  )
  expect(inline('[src/a.ts:3 https://b](<https://a.b>)')).toBe(link('https://a.b', 'src/a.ts:3 https://b'))
})

test('removes the markers of a line, and all markers from plain text', () => {
  expect(lineHtml('- **Never** call `_private_` _here_', place).text).toBe('Never call <code>_private_</code> here')
  expect(plainText('## See `pay()` in [the docs](https://a.b)\n> **now**, https://a.b.')).toBe(
    'See pay() in the docs\nnow, https://a.b.',
  )
})
