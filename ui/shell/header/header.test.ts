import { expect, test } from 'vitest'
import type { MainUpdate } from '../../../common/records/work.ts'
import { openSavedPage, playEngine } from '../../../test/support/page/page.ts'
import { sampleChange } from '../../../test/support/page/sample-change.ts'
import { listReply, workItem } from '../../../test/support/page/work-item.ts'
import { updateText } from '../changes/fetch-main.ts'

const update = (repo: string, more: Partial<MainUpdate> = {}) => ({
  repo,
  branch: 'main',
  from: 'a1',
  to: 'a1',
  ...more,
})

test.each([
  ['No repository with an origin to update.', []],
  ['main is already up to date.', [update('shop')]],
  ["Couldn't update shop (No network).", [update('shop', { error: 'No network', to: '' })]],
  [
    "Updated bank main b1 → b2. Couldn't update shop (No network).",
    [update('shop', { error: 'No network' }), update('bank', { from: 'b1', to: 'b2' }), update('docs')],
  ],
])('%s', (text, repos) => {
  expect(updateText(repos)).toBe(text)
})

test('selects a base that the engine offers, and resets it', async () => {
  const options = [
    { ref: 'refs/heads/main', label: 'main', ahead: 1 },
    { ref: 'refs/heads/checkout', label: 'checkout', ahead: 2 },
  ]
  let answerBases = () => {}
  const slow = new Promise<void>((done) => (answerBases = done))
  const [a, b] = [workItem('a', { stackedOn: 'checkout', target: 'checkout', basePicked: true }), workItem('b')]
  const { page, answers, asked } = await playEngine([a, b], {
    answers: { '/api/base-options': () => slow.then(() => ({ options, picked: true })), '/api/base': { ok: true } },
  })
  const base = page.getByRole('button', { name: '→ checkout' })
  await base.click()
  await page.getByRole('menuitemradio', { name: 'Automatic' }).waitFor()
  await page.locator('#sessions [data-s=b]').click()
  await page.getByRole('heading', { name: 'Change b', exact: true }).waitFor()
  answerBases()
  await page.locator('#sessions [data-s=a]').click()
  await page.getByRole('heading', { name: 'Change a', exact: true }).waitFor()
  expect(await page.locator('#baseMenu').count()).toBe(0)

  await base.click()
  await page.getByRole('menuitemradio', { name: 'checkout 2 commits ahead', checked: true }).waitFor()
  const lists = () => asked.filter((path) => path === '/api/sessions').length
  const before = lists()
  await page.getByRole('menuitemradio', { name: 'Automatic' }).click()
  await page.getByText('Quillo picks the base again').waitFor()
  await expect.poll(lists).toBe(before + 1)

  answers['/api/base'] = { error: 'Not a base this worktree can use.' }
  await base.click()
  await page.getByRole('menuitemradio', { name: 'main 1 commit ahead' }).click()
  await page.getByText('Not a base this worktree can use.').waitFor()
})

test('cuts off no button or fact in a narrow header', async () => {
  const { page } = await playEngine([workItem('a', { behind: 3 })])
  const [message, facts] = [page.getByRole('button', { name: 'Message the agent' }), page.locator('#stats')]
  await message.getByText('Message').waitFor()
  expect(await facts.getAttribute('data-tip')).toBe('')
  await page.locator('#sideGutter').focus()
  const title = await page.locator('#hTitle').boundingBox()
  for (let times = 0; times < 18; times++) {
    await page.keyboard.press('ArrowLeft')
    expect((await page.locator('#hTitle').boundingBox())?.y).toBe(title?.y)
  }
  await message.getByText('Message').waitFor({ state: 'hidden' })
  expect(await page.locator('#curTitle').evaluate((row) => row.scrollWidth - row.clientWidth)).toBe(0)
  expect((await facts.boundingBox())!.height).toBeLessThan(20)
  await expect.poll(() => facts.getAttribute('data-tip')).toContain('3 behind')
  await message.click()
  await page.locator('#tabs [data-t=agent].on').waitFor()
})

test('opens a generated file from "changed since viewed"', async () => {
  const a = workItem('a')
  const text = JSON.stringify(sampleChange()).replaceAll('src/repositories/order', 'dist/order')

  const { page } = await playEngine([a], {
    answers: {
      '/api/sessions': listReply([a], { viewed: { a: { 'dist/orderRepository.ts': 'before', 'gone.ts': 'before' } } }),
      '/api/analysis': { ...JSON.parse(text), version: 1 },
    },
  })
  await page.getByRole('button', { name: '1 changed since viewed' }).click()
  await page.locator('#phead').getByText('orderRepository.ts').waitFor()
})

test('hides everything in an exported page that needs an engine', async () => {
  const page = await openSavedPage({ ...sampleChange(), comments: [] })
  await page.getByText('8 files +29 −1').waitFor()
  const buttons = page.locator('header, #proj, #sessmenu, #sidemore').getByRole('button')
  expect(await buttons.evaluateAll((all) => all.map((button) => button.id))).toEqual(['changeMenuBtn', ''])
  await page.locator('#changeMenuBtn').click()
  expect(await page.getByRole('menuitem').allInnerTexts()).toEqual([
    'Copy branch name',
    expect.stringContaining('Full screen'),
    'Archive',
    expect.stringContaining('Keyboard shortcuts'),
  ])
})
