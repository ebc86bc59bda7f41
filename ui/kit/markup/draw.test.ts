import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openModules } from '../../../test/support/page/page.ts'

type Kit = typeof import('./draw.ts') & typeof import('./html.ts')

const openKit = (markup: string) => openModules<Kit>(['kit/markup/draw.ts', 'kit/markup/html.ts'], markup)

test('keeps elements, focus and selection, even if the focused element is replaced', async () => {
  const [, kit] = await openKit('<div id="app"></div>')
  const seen = await kit.evaluate(({ draw, html }) => {
    const app = document.getElementById('app')!
    const view = (names: string[], tag: 'p' | 'div', draft: string) =>
      html`${names.map((name) => html`<button data-s="${name}">${name}</button>`)}${
        tag === 'p'
          ? html`<p><textarea id="t">${draft}</textarea></p>`
          : html`<div><textarea id="t">${draft}</textarea></div>`
      }`
    draw(app, view(['a', 'b'], 'p', 'one two'))
    const b = app.querySelector<HTMLElement>('[data-s=b]')!
    b.focus()
    draw(app, view(['b', 'c', 'a'], 'p', 'one two'))
    const moved = { same: b === app.firstChild, focused: document.activeElement === b, text: app.textContent }

    const field = app.querySelector('textarea')!
    field.focus()
    field.setSelectionRange(1, 3)
    draw(app, view(['b'], 'div', 'one two three'))
    const now = document.activeElement as HTMLTextAreaElement
    return { moved, other: now !== field, id: now.id, caret: [now.selectionStart, now.selectionEnd], text: now.value }
  })
  expect(seen).toEqual({
    moved: { same: true, focused: true, text: 'bcaone two' },
    other: true,
    id: 't',
    caret: [1, 3],
    text: 'one two three',
  })
})

test('resets an edited field, even if the view is unchanged', async () => {
  const [page, kit] = await openKit('<div id="app"></div>')
  const draw = (text: string) =>
    kit.evaluate(
      ({ draw, html }, text) => draw(document.getElementById('app')!, html`<input id="q" value="${text}">`),
      text,
    )
  expect([await draw(''), await draw('')]).toEqual([true, false])
  await page.locator('#q').fill('typed')
  expect([await draw(''), await draw(''), await page.locator('#q').inputValue()]).toEqual([true, false, ''])
  await page.locator('#q').fill('typed')
  expect([await draw('typed'), await draw('typed'), await draw('next')]).toEqual([true, false, true])
  expect(await page.locator('#q').inputValue()).toBe('next')
})

test('keeps separately drawn content where a view is empty', async () => {
  const [, kit] = await openKit('<div id="app"></div>')
  const seen = await kit.evaluate(({ draw, html }) => {
    const app = document.getElementById('app')!
    const outer = (title: string, inner = '') => draw(app, html`<b>${title}</b><i id="in">${inner}</i>`)
    const inner = (text: string) => draw(document.getElementById('in')!, html`${text}`)
    const steps = [
      () => outer('1'),
      () => inner('a'),
      () => outer('2'),
      () => inner('a'),
      () => outer('3', 'b'),
      () => inner('a'),
    ]
    const texts = steps.map((step) => `${step()} ${app.textContent}`)
    draw(document.getElementById('in')!, html`<input>`)
    const field = app.querySelector('input')!
    field.value = 'typed'
    outer('4')
    return [...texts, field.value]
  })
  expect(seen).toEqual(['true 1', 'true 1a', 'true 2a', 'false 2a', 'true 3b', 'true 3a', 'typed'])
})

test('updates only changed rows, and keeps the elements of the others', async () => {
  const [, kit] = await openKit('<ul id="app"><li>before</li></ul>')
  const seen = await kit.evaluate(({ drawRows, draw, html }) => {
    const app = document.getElementById('app')!
    const rows = (text: string) =>
      text.split(' ').map((word) => ({ key: word[0]!, row: html`<li data-s="${word[0]!}">${word}</li>` }))
    const touched: string[] = []
    const observer = new MutationObserver(() => {})
    observer.observe(app, { childList: true, subtree: true, characterData: true })
    const step = (text: string) => {
      const changed = drawRows(app, rows(text))
      touched.push(
        `${[...app.children].map((row) => row.textContent).join(' ')} ${changed} ${observer.takeRecords().length}`,
      )
    }
    for (const text of ['a b c d', 'a b c d', 'a b c2 d', 'd a b c2', 'a b c2 d', 'b d e', 'e d b']) step(text)
    draw(app, html`<li>none</li>`)
    step('a b')
    return touched
  })
  expect(seen.map((each) => each.replace(/ \d+$/, ''))).toEqual([
    'a b c d true',
    'a b c d false',
    'a b c2 d true',
    'd a b c2 true',
    'a b c2 d true',
    'b d e true',
    'e d b true',
    'a b true',
  ])
  const records = seen.map((each) => Number(each.match(/\d+$/)![0]))
  expect(records.slice(1, 5).every((count) => count <= 4)).toBe(true)
})

test('draw.ts is the only module that sets markup', () => {
  const setsMarkup =
    /\b(innerHTML|outerHTML)\s*\+?=(?!=)|\b(insertAdjacentHTML|setHTMLUnsafe|createContextualFragment|DOMParser|dangerouslySetInnerHTML|srcdoc)\b|document\.write/
  const ui = join(import.meta.dirname, '../..')
  const files = readdirSync(ui, { recursive: true, encoding: 'utf8' }).filter((name) => /(?<!\.test)\.tsx?$/.test(name))
  expect(files.filter((name) => setsMarkup.test(readFileSync(join(ui, name), 'utf8')))).toEqual([
    join('kit', 'markup', 'draw.ts'),
  ])
})
