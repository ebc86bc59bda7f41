import { expect, test } from 'vitest'
import { openModules } from '../../../test/support/page.ts'

type Modules = typeof import('./patch-keeping.ts') & typeof import('../../kit/html.ts')

test('a list that is drawn again as it was stays the same element, and all around it is new', async () => {
  const [, modules] = await openModules<Modules>(
    ['review/pane/patch-keeping.ts', 'kit/html.ts'],
    '<div id="app"></div>',
  )
  const seen = await modules.evaluate(({ patchKeeping, html }) => {
    const app = document.getElementById('app')!
    const view = (state: string, item: string) =>
      html`<p>${state}</p><div class="${state}"><b>${state}</b><ul><li>${item}</li></ul><i></i></div>`
    const show = (state: string, item: string, last: string | null) => {
      const list = app.querySelector('ul')
      const { shown, kept } = patchKeeping(app, view(state, item), 'ul', last)
      return { shown, kept, same: list === app.querySelector('ul'), right: app.innerHTML === view(state, item).text }
    }
    const first = show('idle', 'one', null)
    const again = show('busy', 'one', first.shown)
    return [first, again, show('busy', 'two', again.shown), show('busy', 'two', null)].map(
      ({ kept, same, right }) => `${kept} ${same} ${right}`,
    )
  })
  expect(seen).toEqual(['false false true', 'true true true', 'false false true', 'false false true'])
})
