import { expect, test } from 'vitest'
import { perAgent } from '../../../common/agent-kinds.ts'
import type { BrowserInfo } from '../../../common/records/browser.ts'
import type { SetupAgent, SetupInfo } from '../../../common/records/setup.ts'
import { startEngine } from '../../../test/support/engine.ts'
import { openPage, playEngine } from '../../../test/support/page/page.ts'
import { listReply, workItem } from '../../../test/support/page/work-item.ts'
import { scratchFolder, scratchHome, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'

test('stays open on the first run until there is a project, and then shows its change', async () => {
  const home = scratchHome()
  writeFiles(home, { '.claude/settings.json': '{}' })
  const repo = scratchRepo({ 'a.ts': '' })
  writeFiles(repo, { 'a.ts': 'export const a = 1\n' })
  const engine = await startEngine({ repos: [] })
  const page = await openPage(engine.url)
  const sheet = page.getByRole('dialog', { name: 'Set up Quillo' })
  const path = sheet.getByLabel('Folder of the project')
  await path.waitFor()
  await page.keyboard.press('Escape')
  await path.fill(scratchFolder())
  await path.press('Enter')
  await sheet.getByText("That folder isn't a git repository.").waitFor()
  await path.fill(repo)
  await path.press('Enter')
  await sheet.getByRole('button', { name: 'Connect Claude Code' }).waitFor()
  expect(await sheet.getByRole('button', { name: 'Close' }).count()).toBe(0)
  await sheet.getByRole('button', { name: 'Skip for now' }).click()
  await sheet.waitFor({ state: 'hidden' })
  await page.locator('#pane').getByText('a.ts').first().waitFor()
})

const agent = (kind: SetupAgent['kind'], connected: boolean): SetupAgent => ({ kind, present: true, connected })

/** Responses of an engine with these hooks and browser tools. */
function playAgents(hooks: Record<string, boolean>, tools: Record<string, boolean>) {
  const kinds = ['claude', 'codex'] as const
  return {
    '/api/setup': (): Partial<SetupInfo> => ({
      repos: [],
      agents: kinds.map((kind) => agent(kind, hooks[kind] === true)),
      aiOn: true,
      hosted: null,
      local: null,
      prefs: { notifications: true, badge: true, editor: 'auto', usage: true },
    }),
    '/api/browser': (): BrowserInfo => ({
      status: { state: 'running', app: '', port: 1 },
      tabs: [],
      agentAt: 0,
      elsewhere: [],
      connected: { ...perAgent(() => false), ...tools },
      port: 1,
      npx: true,
    }),
    '/api/setup/prompt': (url: URL) => ({ prompt: url.search }),
  }
}

const openAgents = "dispatchEvent(new CustomEvent('quillmap:command', { detail: 'setup' }))"

test('copies a prompt for the missing connections, and notices when they exist', async () => {
  const hooks: Record<string, boolean> = {}
  const tools: Record<string, boolean> = {}
  const answers = {
    ...playAgents(hooks, tools),
    '/api/repos': { repo: '/code/new', name: 'new', already: false },
    '/api/hooks': () => Response.json({ error: 'The file is read-only.' }, { status: 500 }),
    '/api/browser/connect': {},
  }
  const { page, asked } = await playEngine([workItem('a')], { answers, clock: true })
  await page.evaluate(openAgents)
  const sheet = page.locator('#setup')
  await sheet.getByLabel('Folder of the project').fill('~/new')
  await page.keyboard.press('Enter')
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await sheet.getByRole('button', { name: 'Copy setup prompt' }).click()
  await sheet.getByText('Waiting for your agent…').waitFor()
  expect(asked.findLast((path) => path.startsWith('/api/setup/prompt'))).toBe(
    '/api/setup/prompt?hooks=claude,codex&browser=claude,codex&found=claude,codex',
  )
  Object.assign(hooks, { claude: true, codex: true })
  Object.assign(tools, { claude: true, codex: true })
  await page.clock.runFor(3100)
  await sheet.getByText('Comments and the browser work in both.').waitFor()

  // A failed attempt to disconnect must not be reported as successful.
  await sheet.getByRole('button', { name: 'More for Codex' }).click()
  await sheet.getByRole('menuitem', { name: 'Disconnect' }).click()
  await sheet.getByText('The file is read-only.').waitFor()
  expect(await page.getByText('Disconnected Codex').count()).toBe(0)
})

test('lists only the picked changes, and can undo that', async () => {
  const added: unknown[] = []
  const changes = ['a', 'b', 'c'].map((id) => workItem(id))
  const { page, asked } = await playEngine([...changes, workItem('old', { older: true })], {
    answers: {
      '/api/sessions': listReply([...changes, workItem('old', { older: true })]),
      '/api/archive': {},
      '/api/added-work': (_: URL, sent: unknown) => added.push(sent) && {},
    },
  })
  await page.locator('#sideMenuBtn').click()
  await page.getByText('Pick what to show…').click()
  for (const id of ['a', 'b']) await page.getByRole('checkbox', { name: `Change ${id}` }).uncheck()
  await page.getByText('1 of 4 shown').waitFor()
  await page.getByRole('button', { name: 'Show 1 change', exact: true }).click()
  await page.getByRole('heading', { name: 'Change c' }).waitFor()
  expect(await page.locator('#sessions [data-s]').count()).toBe(1)
  // Picked changes are kept in the list, even if others are more recent.
  await expect.poll(() => added).toEqual([{ ids: ['c'], on: true }])
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect.poll(() => page.locator('#sessions [data-s]').count()).toBe(3)
  await expect.poll(() => asked.filter((path) => path === 'POST /api/archive')).toHaveLength(2)
})
