import { expect, test } from 'vitest'
import { playEngine } from '../../../test/support/page/page.ts'
import { sampleChange } from '../../../test/support/page/sample-change.ts'
import { codexSession, listReply, workItem } from '../../../test/support/page/work-item.ts'

test('keeps marks and texts while the engine is stopped, and says how to start it', async () => {
  const changes = [workItem('a', { agents: [codexSession()] }), workItem('b')]
  const { page, answers, tell } = await playEngine(changes, { clock: true })
  await page.getByRole('heading', { name: 'Change a', exact: true }).waitFor()
  const away = (route: { abort(): Promise<void> }) => route.abort()
  await page.route('http://localhost/**', away)
  await page.evaluate('engine.onerror()')

  const open = (id: string) => page.locator('#sessions').getByText(`Change ${id}`).click()
  await open('b')
  await page.getByText("Couldn't load that tab").waitFor()
  expect(await page.getByText('Opening Change b').isVisible()).toBe(true)
  await open('a')

  const files = sampleChange().files.map(({ path }) => path)
  const counter = page.locator('#filesHead').getByText(/viewed/)
  // Opening a file marks it as viewed.
  await page.locator(`#ftree [data-tfile="${files[0]}"]`).click()
  await expect.poll(() => counter.textContent()).toContain('1 of')
  await page.locator('#sessions [data-s="b"]').hover()
  await page.getByRole('button', { name: 'Archive Change b' }).click()

  await page.locator('#openComposer').click()
  await page.locator('#ctext').fill('Why?')
  const hint = page.locator('#composer .hint')
  expect(await hint.textContent()).toBe('Quillo isn’t running · your text stays here')
  await page.locator('#csend').click()
  await page.getByText("Couldn't send it: Quillo isn't running").waitFor()
  expect(await page.locator('#ctext').inputValue()).toBe('Why?')
  expect(await page.locator('#conn').textContent()).toBe('Reconnecting to Quillo…')
  await page.clock.runFor(10_000)
  expect(await page.locator('#conn').textContent()).toContain('Start it with quillmap up')

  const saved: Record<string, unknown> = {}
  const save = (path: string) => {
    answers[path] = (_: URL, body: unknown) => {
      saved[path] = body
      return { ok: true }
    }
  }
  save('/api/archive')
  // Another page has marked a file in the meantime.
  answers['/api/sessions'] = listReply([], { viewed: { a: { [files[1]!]: 'x' } }, looking: true })
  await page.unroute('http://localhost/**', away)
  await page.clock.runFor(2000)
  await page.getByText('Looking for agent work').waitFor()
  await tell('sessions', [workItem('a', { version: 0 }), workItem('b')])
  await expect.poll(() => saved).toHaveProperty(['/api/archive'])
  // The engine refuses marks of a change that it hasn't analyzed.
  save('/api/viewed')
  await tell('sessions', changes)
  await expect
    .poll(() => saved)
    .toMatchObject({
      '/api/viewed': { session: 'a', files: { [files[0]!]: expect.any(String), [files[1]!]: 'x' } },
      '/api/archive': { archived: { b: { branch: 'feature/b' } } },
    })
  await expect.poll(() => counter.textContent()).toContain('1 of')
  expect(await page.locator('#conn').isHidden()).toBe(true)
  expect(await hint.textContent()).toBe('Codex is idle · it gets this right away')
})
