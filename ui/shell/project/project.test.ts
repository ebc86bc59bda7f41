import { expect, test } from 'vitest'
import { playEngine } from '../../../test/support/page/page.ts'
import { listReply, workItem } from '../../../test/support/page/work-item.ts'
import { shownPath } from './paths.ts'

test.each([
  ['/Users/robin/code/acme-shop', '~/code/acme-shop'],
  ['/Users/robin/work/clients/acme/services/payments', '~/work/clients/acme/…rvices/payments'.slice(0, 36)],
  ['/home/robin/shop', '/home/robin/shop'],
])('shortens %s to %s', (path, shown) => {
  expect(shownPath(path)).toBe(shown)
})

test('shows the changes and the code of another project', async () => {
  const shop = workItem('shop', { repoPath: '/code/shop' })
  const bank = workItem('bank', { repoPath: '/code/bank' })
  const { page, tell, asked } = await playEngine([shop, bank], {
    answers: { '/api/sessions': listReply([shop, bank], { repos: ['/code/shop', '/code/bank'] }) },
  })
  const choose = async (name: string) => {
    await page.locator('#projBtn').click()
    await page.getByRole('menuitemradio', { name }).click()
  }
  await page.getByRole('heading', { name: 'Change shop', exact: true }).waitFor()
  await choose('bank')
  await page.getByRole('heading', { name: 'Change bank', exact: true }).waitFor()
  expect(await page.locator('#sessions').getByText('Change shop').count()).toBe(0)

  // A change of another project stays open if the user opened it explicitly.
  await page.evaluate("dispatchEvent(new CustomEvent('quillmap:open-change', { detail: 'shop' }))")
  await page.getByRole('heading', { name: 'Change shop', exact: true }).waitFor()
  await tell('sessions', [shop, bank])
  expect(await page.locator('#hTitle').textContent()).toBe('Change shop')

  await page.getByRole('button', { name: 'Codebase', exact: true }).click()
  await choose('shop')
  await expect
    .poll(() => asked.filter((path) => path.startsWith('/api/atlas')))
    .toEqual(['/api/atlas?repo=%2Fcode%2Fbank', '/api/atlas?repo=%2Fcode%2Fshop'])

  await page.locator('#projBtn').press('Enter')
  await page.keyboard.press('Enter')
  expect(await page.evaluate('document.activeElement.id')).toBe('projBtn')
})
