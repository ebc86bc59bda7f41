import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openSavedPage } from '../../../test/support/page/page.ts'
import { sampleChange } from '../../../test/support/page/sample-change.ts'

const open = () => openSavedPage({ ...sampleChange(), comments: [] })
const box = (page: Page, id: string) => page.locator(`.react-flow__node[data-id="${id}"]`)
const ORDERS = 'sink:table:orders'
const ORDER_SERVICE = 'file:src/services/OrderService.ts'
const PLACE_ORDER = 'file:src/handlers/placeOrder.ts'
const GIFT_CARDS = 'file:src/services/GiftCardService.ts'

/** Returns the ids of matching boxes, because their names are shortened at a small zoom. */
const boxes = (page: Page, match: string) =>
  page.locator(match).evaluateAll((all) => all.map((el) => el.getAttribute('data-id')))
const lit = (page: Page) => boxes(page, '.dim .react-flow__node.hl')

test('highlights the routes of a selected table, and narrows them with a service on them', async () => {
  const page = await open()
  await page.locator('#zoomFit').click()
  await box(page, ORDERS).click()
  await expect.poll(() => lit(page)).toHaveLength(8)
  expect(await box(page, ORDERS).textContent()).toContain('Table · UPDATE')
  await box(page, GIFT_CARDS).click()
  await expect.poll(() => lit(page)).toHaveLength(5)
  expect(await page.locator('.crumb').allTextContents()).toEqual(['Table orders', 'Service GiftCardService.ts'])
  await page.locator('.crumb').first().click()
  await expect.poll(() => lit(page)).toHaveLength(8)
  await page.locator('.react-flow__pane').click({ position: { x: 300, y: 400 } })
  await expect.poll(() => page.locator('.dim').count()).toBe(0)

  await page.locator('#pane [data-sel]', { hasText: 'GiftCardService.ts' }).first().hover()
  await expect.poll(() => lit(page)).toContain(GIFT_CARDS)
  await page.locator('#pane .stop', { hasText: 'schema.graphql' }).hover()
  await expect.poll(() => page.locator('.dim').count()).toBe(0)
})

test('hides kinds of change and unchanged files, but not everything', async () => {
  const page = await open()
  const files = () => boxes(page, '.react-flow__node.file')
  await page.getByRole('button', { name: 'Added' }).click()
  await page.locator('#zoomFit').click()
  await expect.poll(files).toEqual([PLACE_ORDER, ORDER_SERVICE, 'file:src/repositories/orderRepository.ts'])
  const modified = page.getByRole('button', { name: 'Modified' })
  await modified.click()
  expect(await modified.getAttribute('aria-pressed')).toBe('true')
  await page.getByRole('button', { name: 'Added' }).click()
  await page.getByRole('checkbox', { name: 'Changed files only' }).click()
  await expect.poll(files).not.toContain(PLACE_ORDER)
  expect(await page.locator('#crumbs').textContent()).toContain('1 hidden')
})

test('moves to a box out of view without changing the zoom', async () => {
  const page = await open()
  await page.setViewportSize({ width: 1100, height: 500 })
  const view = page.locator('.react-flow__viewport')
  await view.evaluate((el) => {
    const seen: string[] = []
    new MutationObserver(() => seen.push(el.style.transform)).observe(el, { attributeFilter: ['style'] })
    Object.assign(globalThis, { seen })
  })
  await page.locator('#ftree [data-tfile]', { hasText: 'orderRepository' }).click()
  await page.waitForTimeout(400)
  const seen = await page.evaluate<string[]>('seen')
  expect(seen.length).toBeGreaterThan(1)
  expect(new Set(seen.map((transform) => /scale\((.*)\)/.exec(transform)?.[1])).size).toBe(1)
})

test('moves the map with the wheel, and zooms it with Control', async () => {
  const page = await open()
  await page.setViewportSize({ width: 1100, height: 500 })
  const view = () => page.locator('.react-flow__viewport').evaluate((el) => el.style.transform)
  await page.locator('#map').hover()
  await page.mouse.wheel(60, 40)
  await expect.poll(view).toBe('translate(-60px, -32px) scale(1)')
  await page.keyboard.down('Control')
  await page.mouse.wheel(0, -20)
  await expect.poll(view).not.toContain('scale(1)')
})

test('says that a change has nothing to map', async () => {
  const change = sampleChange()
  const files = change.files.filter((file) => file.path.startsWith('test/'))
  const page = await openSavedPage({ ...change, files, nodes: [], edges: [], comments: [] })
  await page.locator('#map').getByText('no code to map').waitFor()
  await page.locator('#pane .stop', { hasText: 'giftCards.test.ts' }).waitFor()
})

test('keeps a dragged box in place until the layout is reset', async () => {
  const page = await open()
  const order = box(page, ORDER_SERVICE)
  const placeOf = async () => /translate\((.*?)\)/.exec((await order.getAttribute('style')) ?? '')?.[1]
  await expect.poll(placeOf).toBe('512px, 106px')
  await order.hover({ position: { x: 60, y: 20 } })
  await page.mouse.down()
  await page.mouse.move(700, 500, { steps: 5 })
  await page.mouse.up()
  const moved = await placeOf()
  expect(moved).not.toBe('512px, 106px')
  // Boxes are compact at a small zoom, and rendered again for each selection.
  for (const zoom of ['#zoomOut', '#zoomPct']) {
    for (let n = 0; n < (zoom === '#zoomOut' ? 5 : 1); n++) {
      await page.locator(zoom).click()
      await page.waitForTimeout(200)
    }
  }
  await box(page, GIFT_CARDS).click()
  expect(await placeOf()).toBe(moved)
  await page.reload()
  await expect.poll(placeOf).toBe(moved)
  await page.getByRole('button', { name: 'More map tools' }).click()
  await page.getByRole('menuitem', { name: 'Reset layout…' }).click()
  await page.getByRole('button', { name: 'Yes' }).click()
  // The reset shows the whole map, whose boxes are compact at that zoom.
  await expect.poll(placeOf).not.toBe(moved)
  await page.reload()
  await expect.poll(placeOf).toBe('512px, 106px')
})

test('shows the pane in full screen, and then the map again', async () => {
  const page = await open()
  await box(page, GIFT_CARDS).click()
  await page.getByRole('button', { name: 'Full screen' }).click()
  await expect.poll(() => page.locator('#map').isVisible()).toBe(false)
  expect((await page.locator('aside').boundingBox())?.width).toBe(1440)
  expect(await page.locator('aside #story').count()).toBe(1)
  // The name, the tabs and the Reaches strip share a row, and the code starts right below.
  await page.getByRole('button', { name: 'Code' }).click()
  const middles = await page.locator('#phead .name, #tabs .on, .reaches, #fullToggle').evaluateAll((parts) =>
    parts.map((part) => {
      const { top, height } = part.getBoundingClientRect()
      return Math.round((top + height / 2) / 4)
    }),
  )
  expect(new Set(middles).size).toBe(1)
  expect((await page.locator('.ln').first().boundingBox())?.y).toBeLessThan(160)
  // The selected box is in view afterwards, even if the map was hidden from the start.
  await page.reload()
  await page.getByRole('button', { name: 'Exit full screen' }).click()
  const overhang = async () => {
    const [map, chosen] = await Promise.all(
      [page.locator('#map'), page.locator('#map .sel')].map((el) => el.boundingBox()),
    )
    return map && chosen && Math.max(map.x - chosen.x, chosen.x + chosen.width - map.x - map.width)
  }
  await expect.poll(overhang).toBeLessThan(0)
})
