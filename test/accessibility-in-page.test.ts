import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { createDemo } from '../src/cli/commands/demo.ts'
import { startEngine } from './support/engine.ts'
import { accessibilityFaults } from './support/page/accessibility.ts'
import { openPage } from './support/page/page.ts'
import { scratchFolder, scratchHome } from './support/scratch.ts'
import { playModels, useKey } from './support/services/models.ts'

/** Opens a view with a click on this element, or in another way. Then `shown` appears. */
type View = [name: string, open: string | ((page: Page) => Promise<void>), shown: string]

const press = (key: string) => (page: Page) => page.keyboard.press(key)

const setting = (id: string): View => [`settings: ${id}`, `#settings [data-section=${id}]`, `#set-${id}`]

async function writeComment(page: Page): Promise<void> {
  await page.locator('#openComposer').click()
  await page.locator('#ctext').fill('Why?')
  await page.keyboard.press('ControlOrMeta+Enter')
}

async function showChanges(page: Page): Promise<void> {
  await page.locator('#sideMenuBtn').click()
  await page.getByRole('menuitem', { name: 'Pick what to show' }).click()
}

async function addProject(page: Page): Promise<void> {
  await page.locator('#projBtn').click()
  await page.getByRole('menuitem', { name: 'Add project' }).click()
}

/** In this order. Escape closes the views between them. */
const VIEWS: (View | 'Escape')[] = [
  ['overview and risks', async () => {}, '#pane .riskacts'],
  ['use of a table', '#pane .erow', '#pane .urow'],
  ['schema of a table', '#tabs [data-t=schema]', '#pane .ln'],
  ['code', '#ftree [data-tfile$="GiftCardService.ts"]', '#pane .ln'],
  ['reached nodes', '[data-reach=effects]', '.reachpop'],
  'Escape',
  ['comment', writeComment, '#pane .tcard'],
  ['menu of a file', '#nodeMenu', '#nodeMenuList'],
  'Escape',
  ['flow', '#tabs [data-t=flow]', '#pane .fsum'],
  ['agent', '#tabs [data-t=agent]', '#atl'],
  ['more', press('i'), '#stripMore'],
  ['explanation', '#stripDetail', '#explainSheet .xtext'],
  'Escape',
  ['offer of a walkthrough', '#tabs [data-t=walk]', '#tourWrite'],
  ['introduction of a walkthrough', '#tourWrite', '#tourStart:enabled'],
  ['step of a walkthrough', '#tourStart', '.tw'],
  'Escape',
  ['palette', press('ControlOrMeta+k'), '#paletteList .prow'],
  'Escape',
  ['shortcuts', press('?'), '#keysheet section'],
  'Escape',
  ['menu of the change', '#changeMenuBtn', '#changeMenu'],
  'Escape',
  ['menu of the base', '#baseBtn', '#baseMenu'],
  'Escape',
  ['menu of the project', '#projBtn', '#projMenu'],
  'Escape',
  ['menu of the list', '#sideMenuBtn', '#sideMenu'],
  'Escape',
  ['menu of the files', '#filesOptions', '#filesMenu'],
  'Escape',
  ['menu of the map', '#toolMoreBtn', '#toolMenu'],
  'Escape',
  ['browser', '#segBrowser', '#segBrowser[aria-selected=true]'],
  ['map', '#segMap', '#map'],
  ['new review', '#sessmenu button', '#reviewForm'],
  'Escape',
  ['settings', press('ControlOrMeta+,'), '#set-general'],
  ...['projects', 'agents', 'ai', 'shortcuts', 'about'].map(setting),
  'Escape',
  ['changes to show', showChanges, '#setup'],
  'Escape',
  ['new project', addProject, '#setup'],
  'Escape',
  ['codebase', '#codebaseBtn', '#atlasView .cbtable'],
  ['table', '#atlasView [data-table]', '#cbsheet'],
]

test('has no serious accessibility faults in any view and theme', async () => {
  scratchHome()
  useKey(await playModels())
  const demo = createDemo(join(scratchFolder(), 'shop'))
  const engine = await startEngine({ repos: [demo], riskIdleMs: 1 })
  const page = await openPage(engine.url)
  for (const view of VIEWS) {
    if (view === 'Escape') {
      await page.keyboard.press('Escape')
      continue
    }
    const [name, open, shown] = view
    if (typeof open === 'string') await page.locator(open).first().click()
    else await open(page)
    await page.locator(shown).first().waitFor()
    expect.soft(await accessibilityFaults(page), name).toEqual([])
  }
}, 300_000)
