import { expect, test } from 'vitest'
import { openModules } from '../../../test/support/page/page.ts'

type Focus = typeof import('./modal-focus.ts') & typeof import('./layers.ts')

test('closes the front layer on Escape or an outside click, but none behind a modal sheet', async () => {
  const [page, layers] = await openModules<typeof import('./layers.ts')>(
    ['core/layers/layers.ts'],
    `<button id="a">A</button><button id="b">B</button><p id="out">out</p>
    <div id="menuA" hidden><button id="redraw">redraw</button></div><div id="menuB" hidden>B</div><div id="sheet" hidden>sheet</div>`,
  )
  const log = await layers.evaluateHandle(({ openLayer, layerTakes, layersAllow }) => {
    const log: string[] = []
    const el = (id: string) => document.getElementById(id)!
    const layer = (id: string, button?: string, modal?: boolean) => ({
      el: () => (el(id).hidden ? null : el(id)),
      ...(button && { button }),
      ...(modal && { modal }),
      close(why: string) {
        el(id).hidden = true
        log.push(`${id} ${why}`)
      },
    })
    const show = (which: ReturnType<typeof layer>, id: string) => {
      el(id).hidden = false
      openLayer(which)
    }
    const [menuA, menuB, sheet] = [layer('menuA', '#a'), layer('menuB', '#b'), layer('sheet', undefined, true)]
    el('a').onclick = () => show(menuA, 'menuA')
    el('b').onclick = () => show(menuB, 'menuB')
    // The click handler removes the clicked element.
    el('redraw').onclick = ({ currentTarget }) => (currentTarget as Element).remove()
    document.addEventListener('keydown', (event) => {
      if (event.key === 's') show(sheet, 'sheet')
      if (event.key === 'x') log.push(`x ${layersAllow('x')}`)
      if (event.key === 'Escape') log.push(`taken ${layerTakes(event)}`)
    })
    return log
  })
  const happens = async (...steps: string[]) => {
    for (const step of steps) await (step.startsWith('#') ? page.locator(step).click() : page.keyboard.press(step))
    return log.evaluate((log) => log.splice(0))
  }
  expect(await happens('#a', '#redraw')).toEqual([])
  expect(await happens('#b')).toEqual(['menuA outside'])
  expect(await happens('#b', 'x', '#out')).toEqual(['x true', 'menuB outside'])
  expect(await happens('#a', 's', 'x', '#out')).toEqual(['x false'])
  expect(await happens('Escape', 'Escape', 'Escape')).toEqual([
    'sheet escape',
    'taken true',
    'menuA escape',
    'taken true',
    'taken false',
  ])
})

test('keeps the focus in a modal sheet, and restores it when the sheet closes', async () => {
  const [page, focus] = await openModules<Focus>(
    ['core/layers/modal-focus.ts', 'core/layers/layers.ts'],
    `<button id="open">open</button>
    <div id="pop" style="position: fixed; z-index: 40" hidden><input id="note"></div>
    <div id="sheet" hidden style="position: fixed; z-index: 60; inset: 0">
      <button id="first">1</button><button disabled>2</button><a id="last" href="#">3</a>
    </div>`,
  )
  await focus.evaluate(({ startModalFocus, trapTab, layerTakes, openLayer }) => {
    startModalFocus()
    document.addEventListener('keydown', (event) => layerTakes(event) || trapTab(event), true)
    const sheet = document.getElementById('sheet')!
    const layer = { el: () => sheet, modal: true, close: () => (sheet.hidden = true) }
    document.getElementById('open')!.onclick = () => {
      sheet.hidden = false
      openLayer(layer)
    }
    document.getElementById('first')!.onclick = () => {
      const pop = document.getElementById('pop')!
      pop.hidden = false
      openLayer({ el: () => (pop.hidden ? null : pop), close: () => (pop.hidden = true) })
    }
  })
  const focused = () => page.evaluate(() => document.activeElement?.id)
  await page.locator('#open').press('Enter')
  await page.keyboard.press('Tab')
  expect(await focused()).toBe('first')
  await page.keyboard.press('Shift+Tab')
  expect(await focused()).toBe('last')
  await page.keyboard.press('Tab')
  expect(await focused()).toBe('first')
  await page.locator('#open').focus()
  expect(await focused()).toBe('first')
  // A layer opened over the sheet is on top and takes input.
  await page.locator('#first').click()
  await page.locator('#note').click()
  await page.keyboard.press('Tab')
  expect(await focused()).toBe('note')
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  await expect.poll(focused).toBe('open')
})
