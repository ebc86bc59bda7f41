import { expect, test } from 'vitest'
import { html, trusted } from './html.ts'

test('text is escaped, markup is not', () => {
  const hostile = `"><img src=x onerror='alert(1)'>&amp;`
  const safe = '&quot;&gt;&lt;img src=x onerror=&#39;alert(1)&#39;&gt;&amp;amp;'
  expect(html`<b title="${hostile}">${hostile}</b>`.text).toBe(`<b title="${safe}">${safe}</b>`)
  expect(html`<p>${html`<i>${hostile}</i>`}${trusted('<svg/>')}</p>`.text).toBe(`<p><i>${safe}</i><svg/></p>`)
})

test('absent pieces give nothing, lists are joined and 0 is a number like any other', () => {
  expect(html`${null}${undefined}${false}${0}${''}${['a<', [html`<b></b>`, null], 1]}`.text).toBe('0a&lt;<b></b>1')
})

test('an object that only looks like markup does not pass', () => {
  // @ts-expect-error: only this module makes markup
  expect(() => html`${{ text: '<script>' }}`.text).toThrow()
})
