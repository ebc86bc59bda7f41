import { homedir } from 'node:os'
import { expect, test, vi } from 'vitest'
import { readComments } from '../src/comments/comment-file.ts'
import { layHeadlessShell } from './support/browser/headless-shell.ts'
import { startSite } from './support/browser/site.ts'
import { startEngine } from './support/engine.ts'
import { accessibilityFaults } from './support/page/accessibility.ts'
import { openPage } from './support/page/page.ts'
import { scratchFolder, scratchRepo, writeFiles } from './support/scratch.ts'

const port = await vi.hoisted(async () => (await import('./support/browser/browser-ports.ts')).takeBrowserPorts())

// The field fills the page, so a click hits it whatever the size of the first frame.
const SITE = `<title>Shop</title><input id="q" style="position: fixed; inset: 0; width: 100%; height: 100%" oninput="document.title = 'Typed ' + this.value">`

/** Opens a page that shows a tab of the agents' browser. `settings` is the content of Cursor's `mcp.json`. */
async function watchTab(settings: string, content = SITE) {
  await layHeadlessShell()
  writeFiles(homedir(), { '.cursor/mcp.json': settings })
  const repo = scratchRepo({ 'a.ts': '' })
  writeFiles(repo, { 'a.ts': 'export const a = 1\n' })
  const engine = await startEngine({ repos: [repo] })
  await engine.call('/api/browser/connect', { kind: 'cursor' })
  await engine.call('/api/browser/start', {})
  const site = await startSite(scratchFolder(), content)

  const page = await openPage(engine.url)
  await page.locator('#segBrowser').click()
  const view = page.locator('#browserView')
  await view.getByText('No browser activity yet.').waitFor()
  const { id } = engine.tracker.list()[0]!
  await engine.call(`/api/browser/new?s=${id}`, { url: site })
  const canvas = view.locator('#bvStage.live canvas')
  await canvas.waitFor()
  return { repo, page, view, canvas, engine, id, site }
}

test('shows a tab, lets the user control it, and simulates a phone', async () => {
  const { page, view, canvas } = await watchTab(
    `{"mcpServers":{"quillmap-browser":{"url":"http://127.0.0.1:${port}"}}}`,
  )
  await view.getByRole('button', { name: 'Shop', pressed: true }).waitFor()

  await canvas.click({ position: { x: 100, y: 40 } })
  await page.getByText('Take control to click or annotate').waitFor()
  await page.keyboard.press('t')
  await view.getByText('You have control').waitFor()
  await canvas.click({ position: { x: 100, y: 40 } })
  const typed = 'a fast typist'
  await page.keyboard.type(typed)
  await view.getByRole('button', { name: `Typed ${typed}`, pressed: true }).waitFor()
  expect(await accessibilityFaults(page)).toEqual([])

  await view.getByRole('button', { name: 'View as' }).click()
  await view.getByRole('menuitemradio', { name: 'iPhone 16' }).click()
  const shape = async () => {
    const { width, height } = (await canvas.boundingBox())!
    return width / height
  }
  await expect.poll(shape).toBeCloseTo(393 / 852, 1)
  await view.getByRole('button', { name: 'Close tab' }).first().click()
  await view.getByText('No browser activity yet.').waitFor()
  await page.locator('#segMap').click()
  expect(await page.locator('#map').isVisible()).toBe(true)
})

test("shows a page's lists and dialogs, which its pictures don't contain", async () => {
  const ask = "document.title = confirm('Switch to ' + this.value + '?')"
  const { page, view, canvas, engine, id } = await watchTab(
    '{}',
    `<select onchange="${ask}" style="position: fixed; inset: 0; width: 100%; height: 60px"><option>One<option>Two`,
  )
  await page.keyboard.press('t')
  await view.getByText('You have control').waitFor()
  const options = view.getByRole('listbox', { name: 'Options' })
  const open = async () => {
    await canvas.click({ position: { x: 100, y: 20 } })
    // Another click would close the list.
    return options.waitFor({ timeout: 3000 }).then(
      () => true,
      () => false,
    )
  }
  await expect.poll(open, { timeout: 30_000 }).toBe(true)
  expect(await accessibilityFaults(page)).toEqual([])
  await page.keyboard.press('Escape')
  await options.waitFor({ state: 'detached' })
  await expect.poll(open, { timeout: 30_000 }).toBe(true)
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await view.getByText('Switch to Two?').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])
  await page.keyboard.press('Enter')
  await view.getByRole('button', { name: 'true', pressed: true }).waitFor()

  // An agent may use the same tab. The user's next key must not answer its dialog.
  await page.getByRole('button', { name: 'Message the agent' }).click()
  const comment = page.locator('#pane textarea')
  await comment.fill('Why ')
  const [, { tabs }] = (await engine.call(`/api/browser?s=${id}`)) as [number, { tabs: { id: string }[] }]
  const send = (input: object) => engine.call(`/api/browser/input?s=${id}`, { tab: tabs[0]!.id, ...input })
  await send({ type: 'mouse', x: 100, y: 20 })
  await options.waitFor()
  await send({ type: 'pick', at: 0 })
  await view.getByText('Switch to One?').waitFor()
  await page.keyboard.type('two?')
  expect(await comment.inputValue()).toBe('Why two?')
})

test('keeps an unfinished note when the agent navigates, and saves it when the user leaves', async () => {
  const { page, view, canvas, engine, id, site } = await watchTab('{}')
  const note = page.getByRole('textbox', { name: 'Note' })
  const tray = page.locator('.nrow')
  await page.getByRole('button', { name: 'Annotate' }).click()
  await canvas.click({ position: { x: 100, y: 40 } })
  await page.keyboard.type('Wider, ')
  const [, { tabs }] = (await engine.call(`/api/browser?s=${id}`)) as [number, { tabs: { id: string }[] }]
  await engine.call(`/api/browser/input?s=${id}`, { tab: tabs[0]!.id, type: 'nav', to: `${site}next` })
  await view.getByRole('button', { name: /next$/ }).waitFor()
  await page.keyboard.type('please')
  expect(await note.inputValue()).toBe('Wider, please')
  await page.locator('#segMap').click()
  await page.locator('#segBrowser').click()
  await page.getByRole('button', { name: 'Annotate' }).click()
  await tray.getByText('Wider, please').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])

  await canvas.hover({ position: { x: 100, y: 40 } })
  await view.locator('.nlabel').waitFor()
  await canvas.click({ position: { x: 100, y: 40 } })
  await page.keyboard.type('Blue')
  await view.getByRole('button', { name: 'New tab' }).click()
  await tray.getByText('Blue').waitFor()
})

test('sends a note about an element to the agent, with an image', async () => {
  const { repo, page, canvas } = await watchTab('{}')
  await page.getByRole('button', { name: 'Annotate' }).click()
  await canvas.click({ position: { x: 100, y: 40 } })
  await page.getByRole('textbox', { name: 'Note' }).fill('Wider, please')
  await page.keyboard.press('ControlOrMeta+Enter')
  await page.getByRole('button', { name: 'Send 1 note' }).click()
  await page.getByText('Delivered when an agent starts here.').waitFor()
  const [comment] = readComments(repo)
  expect(comment).toMatchObject({
    text: 'Wider, please',
    source: { kind: 'page', page: { tag: 'input' } },
    images: [{ ext: 'png' }],
  })
})
