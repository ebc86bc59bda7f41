import { expect, test } from 'vitest'
import { html, type Piece, trusted } from './html.ts'

test('escapes text, but not markup', () => {
  const hostile = `"><img src=x onerror='alert(1)'>&amp;`
  const safe = '&quot;&gt;&lt;img src=x onerror=&#39;alert(1)&#39;&gt;&amp;amp;'
  expect(html`<b title="${hostile}">${hostile}</b>`.text).toBe(`<b title="${safe}">${safe}</b>`)
  expect(html`<p>${html`<i>${hostile}</i>`}${trusted('<svg/>')}</p>`.text).toBe(`<p><i>${safe}</i><svg/></p>`)
  expect(html`<b title="a ${html`<i class="x">`}">`.text).toBe('<b title="a <i class=&quot;x&quot;>">')
})

test('omits null, undefined and false, joins lists, and keeps 0', () => {
  expect(html`${null}${undefined}${false}${0}${''}${['a<', [html`<b></b>`, null], 1]}`.text).toBe('0a&lt;<b></b>1')
})

test('omits an attribute without a value', () => {
  const button = (busy: boolean, tip?: string) =>
    html`<button id="go" class="b${busy && ' on'}" disabled="${busy && ''}" title='${tip}' data-n="${0}">Go</button>`
      .text
  expect(button(false)).toBe('<button id="go" class="b" data-n="0">Go</button>')
  expect(button(true, 'a b')).toBe('<button id="go" class="b on" disabled="" title="a b" data-n="0">Go</button>')
})

test.each([
  ['https://quillo.dev/?a=1&b', 'https://quillo.dev/?a=1&amp;b'],
  ['mailto:a@b.c', 'mailto:a@b.c'],
  ['/api/assets/1.png', '/api/assets/1.png'],
  ['data:image/png;base64,AA', 'data:image/png;base64,AA'],
  ['javascript:alert(1)', '#'],
  [' JavaScript:alert(1)', '#'],
  ['data:text/html,<script>', '#'],
  ['', '#'],
])('draws the URL %j as %j', (address, drawn) => {
  expect(html`<a class="x" href="${address}">`.text).toBe(`<a class="x" href="${drawn}">`)
  expect(html`<img alt="" src="${address}&more">`.text).toBe(`<img alt="" src="${drawn}&more">`)
})

test.each<[where: string, draw: (piece: Piece) => unknown]>([
  ['an attribute without quotes', (piece) => html`<b class=${piece}>`],
  ['a tag name', (piece) => html`<${piece}>`],
  ['the end of a tag name', (piece) => html`<p></h${piece}>`],
  ['an attribute name', (piece) => html`<b data-${piece}="1">`],
  ['a tag', (piece) => html`<b title="x" ${piece}>`],
  ['an event attribute', (piece) => html`<b onclick="go('${piece}')">`],
  ['a script', (piece) => html`<script>let x = "${piece}"</script>`],
  ['a style', (piece) => html`<style>b { color: ${piece} }</style>`],
])('rejects a placeholder in %s', (_, draw) => {
  expect(() => draw('x')).toThrow('A placeholder stands in')
})

test('accepts placeholders after text that only looks like markup', () => {
  expect(html`a < b ${1} <!-- <b x=" --> ${2}<style>b > i {}</style>${3}<br/>${4}`.text).toMatch(
    /1 <!.*> 2<.*>3<br\/>4$/,
  )
})

test('rejects an object that only looks like markup', () => {
  // @ts-expect-error: only this module makes markup
  expect(() => html`${{ text: '<script>' }}`.text).toThrow()
})
