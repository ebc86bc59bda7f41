import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { Comment, CommentTurn, Image } from '../../../common/records/comments.ts'
import { playInside } from '../../../test/support/page/inside-page.ts'
import { workItem } from '../../../test/support/page/work-item.ts'
import type * as Kit from '../../kit/markup/html.ts'
import type * as Cards from '../talk/cards/thread-card.ts'
import type * as Texts from './agent-text.ts'
import type * as Shots from './shots.ts'

const ORDERS = 'src/services/OrderService.ts'

const PICTURE = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

interface InPage {
  inside: typeof Texts & typeof Shots & typeof Kit & { renderThreadCard: typeof Cards.renderThreadCard }
  copied: ClipboardItem[]
}

/**
 * Opens the page with an agent's answer below a line of the change. Only the answer's text and pictures are rendered.
 */
async function answerInPage(answer: Partial<CommentTurn>, answers: Record<string, unknown> = {}) {
  const turn: CommentTurn = {
    by: 'agent',
    name: 'Codex',
    text: '',
    at: '2026-01-05T10:00:00.000Z',
    kind: 'reply',
    ...answer,
  }
  const target = { file: ORDERS, line: 14 }
  const comment: Comment = { id: 'c1', text: 'Why?', target, status: 'open', createdAt: turn.at, turns: [turn] }
  const played = await playInside([workItem('a')], {
    answers: { '/api/comments': [comment], ...answers },
  })
  const { page } = played
  await page.route('**/api/assets/*.png', (route) =>
    route.request().url().includes('lost')
      ? route.fulfill({ status: 404 })
      : route.fulfill({ contentType: 'image/png', body: Buffer.from(PICTURE, 'base64') }),
  )
  await page.evaluate(() => {
    const { inside } = globalThis as unknown as InPage
    const { html, renderMarkdown, turnShotsHtml } = inside
    inside.renderThreadCard = (comment) => {
      const turns = comment.turns ?? []
      return html`<div class="tcard">${turns.map((turn) => [renderMarkdown(turn.text, turn.images), turnShotsHtml(comment, turn)])}</div>`
    }
  })
  await openOrders(page)
  return { ...played, card: page.locator('.tcard') }
}

const openOrders = (page: Page) => page.locator('#ftree').getByText('OrderService.ts').click()
const redrawn = (page: Page) =>
  page
    .locator('#ftree')
    .getByText('GiftCardService.ts')
    .click()
    .then(() => openOrders(page))
const toast = (page: Page) => page.locator('#toast')

test('opens references in the diff or the editor, and previews their code', async () => {
  const lines = Array.from({ length: 40 }, (_, at) => `line ${at + 1}`)
  const { page, card, asked } = await answerInPage(
    { text: `See lib/rest.ts:12, lib/rest.ts:900, \`new.ts\`, gone.ts:3 and ${ORDERS}:30.` },
    {
      '/api/refs': { paths: { 'lib/rest.ts': 'lib/rest.ts', 'new.ts': 'src/new.ts', 'gone.ts': null } },
      '/api/source': { path: 'lib/rest.ts', lines },
      '/api/file': { path: ORDERS, lines },
      '/api/open': { ok: true, editor: 'Zed' },
    },
  )
  const text = 'See rest.ts:12, rest.ts:900, new.ts, gone.ts:3 and OrderService.ts:30.'
  await expect.poll(() => card.innerText()).toBe(text)
  expect(await card.locator('.fref').count()).toBe(4)
  await redrawn(page)
  expect(asked.filter((address) => address.startsWith('POST /api/refs'))).toHaveLength(1)

  const first = card.getByRole('link').first()
  const shown = page.locator('#refcard.on')
  await first.hover()
  await expect.poll(() => shown.locator('.rcr').allTextContents()).toHaveLength(7)
  expect(await shown.locator('.rcr.on').innerText()).toContain('line 12')
  await card.getByRole('link').nth(1).hover()
  await shown.getByText('Line 900 is past the end of this file (40 lines).').waitFor()
  await page.keyboard.press('Escape')
  await shown.waitFor({ state: 'detached' })

  // Without the reference's own key handler, Enter would start a comment on the line.
  await first.focus()
  await page.keyboard.press('Enter')
  await expect.poll(() => toast(page).innerText()).toBe('Opened rest.ts:12 in Zed')
  await card.getByRole('link').last().click()
  await expect.poll(() => page.locator('.ln.cur').innerText()).toContain('line 30')
})

test('keeps a long code block open when the text is rendered again', async () => {
  const { page, card } = await answerInPage({ text: `\`\`\`ts\n${'const a = 1\n'.repeat(30)}\`\`\`` })
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  const height = async () => (await card.locator('.mdlines').boundingBox())!.height
  expect(await height()).toBeLessThan(340)
  await card.getByText('Show all 30 lines').click()
  await redrawn(page)
  await card.getByText('Show less').waitFor()
  expect(await height()).toBeGreaterThan(600)
  await card.getByRole('button', { name: 'Copy code' }).click()
  await card.getByText('Copied').waitFor()
  expect(await page.evaluate('navigator.clipboard.readText()')).toBe('const a = 1\n'.repeat(30).trim())
})

test('loads an external picture only after a click', async () => {
  const address = 'https://away.test/a.png?said=secret'
  const { page, card } = await answerInPage({ text: `![Chart](${address})` })
  const asked: string[] = []
  await page.route('https://away.test/**', (route) => {
    asked.push(route.request().url())
    return route.fulfill({ contentType: 'image/png', body: Buffer.from(PICTURE, 'base64') })
  })
  await redrawn(page)
  await card.getByRole('button', { name: address }).waitFor()
  expect(asked).toEqual([])
  await card.getByRole('button', { name: address }).click()
  await expect.poll(() => asked).toEqual([address])
  await redrawn(page)
  await card.getByAltText('Chart').waitFor({ state: 'attached' })
})

test('reserves the space of a picture before it is loaded', async () => {
  const images: Image[] = ['beside', 'inside'].map((hash) => ({
    hash,
    ext: 'png',
    name: `${hash}.png`,
    w: 1440,
    h: 900,
  }))
  const { page, card } = await answerInPage({ text: 'Look:\n\n![The list](inside.png)', images })
  await page.route('**/api/assets/*.png', () => {})
  await page.reload()
  await openOrders(page)
  await expect.poll(() => card.locator('.shotpic').count()).toBe(2)
  const { width: room } = (await card.boundingBox())!
  for (const picture of await card.locator('.shotpic').all()) {
    const { width, height } = (await picture.boundingBox())!
    expect(width).toBeLessThanOrEqual(room)
    expect([width > room / 2, Math.round((10 * width) / height)]).toEqual([true, 16])
  }
})

test('opens pictures in full size, and steps through them with the keyboard', async () => {
  const image = (name: string): Image => ({ hash: name, ext: 'png', name: `${name}.png`, w: 4, h: 3 })
  const names = ['a', 'lost', 'c', 'd', 'e', 'f', 'g', 'named']
  const { page, card } = await answerInPage({ text: '![](/tmp/named.png)', images: names.map(image) })
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await card.getByText('Image unavailable').waitFor()
  expect(await card.locator('.thumbs .shot').count()).toBe(5)
  await card.getByText('+3').click()
  const box = page.locator('#lightbox')
  const place = () => box.locator('.lbn').innerText()
  expect(await place()).toBe('5 / 8')
  expect(await box.locator('#lbSrc').innerText()).toMatch(/^Codex · .+ · on OrderService\.ts:14$/)
  for (const [key, at] of [
    ['ArrowRight', 6],
    ['ArrowLeft', 5],
    ['j', 5],
  ] as const) {
    await page.keyboard.press(key)
    expect(await place()).toBe(`${at} / 8`)
  }
  await page.keyboard.press('z')
  expect(await box.locator('#lbStage').getAttribute('class')).toBe('full')
  await page.keyboard.press('Meta+c')
  await expect.poll(() => toast(page).innerText()).toBe('Image copied')
  expect(await page.evaluate('navigator.clipboard.read().then(([item]) => item.types)')).toEqual(['image/png'])
  await page.keyboard.press('Escape')
  expect(await box.count()).toBe(0)
  await card.locator('.mdfig').getByRole('button').click()
  expect(await place()).toBe('8 / 8')
})
