import { expect, test } from 'vitest'
import { Account } from '../src/account/sign-in/account.ts'
import { startEngine } from './support/engine.ts'
import { accessibilityFaults } from './support/page/accessibility.ts'
import { openPage } from './support/page/page.ts'
import { scratchHome, scratchRepo, writeFiles } from './support/scratch.ts'
import { playAccountBackend } from './support/services/account-backend.ts'

function change(): string {
  const repo = scratchRepo({ 'a.ts': '' })
  writeFiles(repo, { 'a.ts': 'export const a = 1\n' })
  return repo
}

test('opens when the user clicks the link in the email, and asks again after signing out', async () => {
  scratchHome()
  const backend = await playAccountBackend()
  const { url, key } = backend
  const engine = await startEngine({ repos: [change()], account: new Account({ required: true, url, key }) })
  const page = await openPage(engine.url)
  const sheet = page.getByRole('dialog', { name: 'Quillo account' })
  await sheet.getByLabel('Email').fill('ada@example.com')
  await page.keyboard.press('Escape')
  await sheet.getByRole('button', { name: 'Create an account' }).click()
  expect(await sheet.getByLabel('Email').inputValue()).toBe('ada@example.com')
  await sheet.getByLabel('First name').fill('Ada')
  await sheet.getByLabel('Last name').fill('Lovelace')
  expect(await page.locator('#sessions [data-s]').count()).toBe(0)
  expect(await accessibilityFaults(page)).toEqual([])
  await sheet.getByRole('button', { name: 'Email me a link' }).click()
  await sheet.getByText('Waiting for you to click the link').waitFor()
  expect(await accessibilityFaults(page)).toEqual([])

  const mailPage = await openPage(backend.mail.link)
  await sheet.waitFor({ state: 'hidden' })
  await mailPage.close()
  await page.locator('#sessions [data-s]').first().waitFor()

  backend.endSessions()
  await page.keyboard.press('ControlOrMeta+k')
  await page.keyboard.type('sign out')
  await page.keyboard.press('Enter')
  await sheet.getByText('Log in to Quillo').waitFor()
  expect(await sheet.getByLabel('Email').inputValue()).toBe('ada@example.com')
})

test("doesn't require an account if there is no backend", async () => {
  scratchHome()
  const engine = await startEngine({ repos: [change()], account: new Account({ required: false }) })
  const page = await openPage(engine.url)
  await page.locator('#sessions [data-s]').first().waitFor()
  expect(await page.locator('#account').isHidden()).toBe(true)
})
