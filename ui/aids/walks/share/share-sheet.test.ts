import { expect, test } from 'vitest'
import type { SharePayload } from '../../../../common/records/shares.ts'
import { playEngine } from '../../../../test/support/page/page.ts'
import { workItem } from '../../../../test/support/page/work-item.ts'

const walkthrough = {
  intro: 'Cards pay for orders. They keep the rest.',
  steps: [{ file: 'src/services/OrderService.ts', hunks: [0, 7], text: 'Takes the credit off.' }],
  leftOut: 0,
  model: 'any',
  at: 5,
}

test('shares a walkthrough as it is shown, and can stop sharing it', async () => {
  const sent: { walk: string; walkthrough: SharePayload }[] = []
  const { page, answers } = await playEngine([workItem('a')], {
    answers: {
      '/api/walk-plan': { state: 'small' },
      '/api/walkthrough': { state: 'ready', walkthrough },
      '/api/account': { required: true, person: { email: 'a@example.com', firstName: 'A', lastName: 'B' } },
      '/api/account/shares': { shares: {} },
      '/api/account/unshare': { ok: true },
    },
  })
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  const replies = [
    { status: 502, json: { error: 'The service is down' } },
    { json: { share: { id: 'x', url: 'https://share.example/w/x#key', at: 1, steps: 1 }, hidden: 2 } },
  ]
  await page.route('**/api/account/share', (route) => {
    sent.push(route.request().postDataJSON())
    return route.fulfill(replies.shift()!)
  })
  await page.keyboard.press('w')
  await page.getByRole('button', { name: 'Share', exact: true }).click()
  const sheet = page.locator('#shareSheet')
  await sheet.getByText('Anyone with the link can read this step').waitFor()
  await page.keyboard.press('Enter')
  await sheet.getByText('The service is down').waitFor()
  await sheet.getByRole('button', { name: 'Create link' }).click()
  await sheet.getByText('2 files that can hold secrets were left out.').waitFor()
  await sheet.getByText('Copied').waitFor()
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('https://share.example/w/x#key')
  expect(sent[1]).toMatchObject({
    walk: 'a',
    walkthrough: {
      title: 'Cards pay for orders.',
      intro: 'They keep the rest.',
      steps: [{ status: 'modified', hunks: [{ newStart: 12 }] }],
    },
  })
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Shared' }).click()
  await sheet.getByRole('button', { name: 'Stop sharing' }).click()
  await page.getByText('Stopped sharing. The link no longer opens.').waitFor()
  await page.getByRole('button', { name: 'Share', exact: true }).waitFor()

  // Sharing needs accounts.
  answers['/api/account'] = { required: false, person: null }
  await page.reload()
  await page.locator('#tourGo').waitFor()
  await page.keyboard.press('w')
  await page.locator('#tourStart').waitFor()
  expect(await page.locator('#tourShare').count()).toBe(0)
})
