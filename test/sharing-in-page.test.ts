import { expect, test } from 'vitest'
import { Account } from '../src/account/sign-in/account.ts'
import { startEngine } from './support/engine.ts'
import { accessibilityFaults } from './support/page/accessibility.ts'
import { openPage } from './support/page/page.ts'
import { scratchHome, scratchRepo, writeFiles } from './support/scratch.ts'
import { playAccountBackend } from './support/services/account-backend.ts'
import { openShare } from './support/services/open-share.ts'

test('shows a walkthrough to its end, and shares it by a link', async () => {
  scratchHome()
  const backend = await playAccountBackend()
  const { url, key } = backend
  const account = new Account({ required: true, url, key })
  const person = { email: 'ada@example.com', firstName: 'Ada', lastName: 'Lovelace' }
  await account.requestCode({ mode: 'signup', ...person, redirectTo: 'http://127.0.0.1/account/signed-in' })
  await account.verify(person.email, backend.mail.code)
  const repo = scratchRepo({
    'src/tax.ts': 'export const tax = 1\n',
    'src/pay.ts': 'export const pay = (sum) => sum\n',
  })
  writeFiles(repo, { 'src/tax.ts': 'export const tax = 2\n', 'src/pay.ts': 'export const pay = (sum) => sum * tax\n' })
  const engine = await startEngine({ repos: [repo], account })

  const page = await openPage(engine.url)
  await page.getByRole('button', { name: 'Walk me through' }).click()
  await page.locator('.walkhead', { hasText: '1 / 2' }).waitFor()
  await page.locator('#pane .diff', { hasText: 'export const' }).waitFor()
  await page.keyboard.press('End')
  await page.getByText('That’s the change.').waitFor()

  await page.getByRole('button', { name: 'Share', exact: true }).click()
  expect(await accessibilityFaults(page)).toEqual([])
  await page.getByRole('button', { name: 'Create link' }).click()
  const link = await page.getByLabel('Link to this walkthrough').inputValue()
  expect(await accessibilityFaults(page)).toEqual([])
  expect(openShare(link, backend.shares)).toMatchObject({ steps: [{ status: 'modified' }, { status: 'modified' }] })

  await page.reload()
  await page.getByRole('button', { name: 'Walk me through' }).click()
  await page.locator('.walkhead', { hasText: '1 / 2' }).waitFor()
  await page.keyboard.press('Home')
  await page.getByRole('button', { name: 'Shared' }).click()
  await page.getByRole('button', { name: 'Stop sharing' }).click()
  await page.getByText('Stopped sharing. The link no longer opens.').waitFor()
  expect(backend.shares.size).toBe(0)
})
