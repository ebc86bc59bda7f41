import { expect, test } from 'vitest'
import { openModules } from '../../../test/support/page/page.ts'

test('takes the focus on request, unless the user is typing or has moved on', async () => {
  const [page, modules] = await openModules<typeof import('./focus.ts')>(
    ['review/pane/focus.ts'],
    '<input id="name"><a id="away" href="#">Away</a><div id="tabs"></div><div id="pane"><button class="hrow" id="row">Row</button></div>',
  )
  const after = (focused: string, asked: boolean) =>
    modules.evaluate(
      ({ takeFocus, handFocus }, { focused, asked }) => {
        document.getElementById(focused)?.focus()
        if (asked) takeFocus()
        handFocus()
        return document.activeElement?.id
      },
      { focused, asked },
    )
  expect(await after('away', false)).toBe('away')
  expect(await after('name', true)).toBe('name')
  expect(await after('away', true)).toBe('row')
  expect(await after('away', false)).toBe('away')
  // Without the focused row, the page has no focus.
  await page.evaluate(() => (document.activeElement as HTMLElement).blur())
  expect(await after('', false)).toBe('row')
})
