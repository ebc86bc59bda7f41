import { networkInterfaces } from 'node:os'
import { expect, test, vi } from 'vitest'
import { startEngine } from '../../../test/support/engine.ts'
import { openPage } from '../../../test/support/page/page.ts'
import { Account } from '../../account/sign-in/account.ts'
import { AccountError } from '../../account/sign-in/account-error.ts'
import { callerUser } from '../../base/programs/connections.ts'

vi.mock('../../base/programs/connections.ts', async (original) => {
  const real = await original<typeof import('../../base/programs/connections.ts')>()
  return { ...real, callerUser: vi.fn(real.callerUser) }
})

test('serves the page and its cookie only to root and the user who runs the engine', async () => {
  const { url, token } = await startEngine()
  const open = async () => {
    // A new connection, since a known one isn't checked again.
    const answer = await fetch(url, { headers: { connection: 'close' } })
    const cookie = answer.headers.get('set-cookie') ?? undefined
    return [answer.status, cookie?.includes('quillmap-'), `${cookie}${await answer.text()}`.includes(token)]
  }
  const home = [200, true, false]
  expect(await open()).toEqual(home)
  for (const [user, seen] of [
    [0, home],
    [4_000_000, [403, undefined, false]],
    [undefined, [403, undefined, false]],
  ] as const) {
    vi.mocked(callerUser).mockResolvedValueOnce(user)
    expect(await open()).toEqual(seen)
  }
})

// The engine only listens on ::1 if the machine has this address.
const hasIpv6 = Object.values(networkInterfaces()).some((all) => all?.some(({ address }) => address === '::1'))

test.runIf(hasIpv6)('listens on ::1, too, where another user could pass for the engine', async () => {
  const { url, token } = await startEngine()
  const headers = { 'x-quillmap-token': token }
  expect((await fetch(`${url.replace('localhost', '[::1]')}/api/sessions`, { headers })).status).toBe(200)
})

test('signs in with the session from a mailed link, but only from the page that the link opens', async () => {
  const account = new Account()
  const acceptLink = vi.spyOn(account, 'acceptLink').mockResolvedValue(await account.status())
  const { url } = await startEngine({ account })
  const land = async (fragment: string) => {
    const page = await openPage(`${url}/account/signed-in#${fragment}`)
    await page.locator('p:not(:empty)').waitFor()
    return [await page.locator('h1').textContent(), await page.locator('p').textContent(), page.url()]
  }
  const address = `${url}/account/signed-in`
  expect(await land('access_token=a&refresh_token=b&expires_in=3600')).toEqual([
    'You’re signed in',
    'Head back to Quillo: it has moved on by itself. You can close this tab.',
    address,
  ])
  expect(acceptLink).toHaveBeenCalledWith({ accessToken: 'a', refreshToken: 'b', expiresIn: 3600 })
  acceptLink.mockRejectedValueOnce(new AccountError('Too late.', 403))
  expect(await land('access_token=a')).toEqual(['Couldn’t sign you in', 'Too late.', address])
  expect(await land('error=x&error_description=Link+expired')).toEqual([
    'That link didn’t work',
    'Link expired. Ask for a new one in Quillo.',
    address,
  ])

  for (const origin of ['', 'null', 'http://localhost:1']) {
    const answer = await fetch(address, { method: 'POST', headers: { origin }, body: '{}' })
    expect([answer.status, await answer.json()]).toEqual([403, { error: 'Not allowed.' }])
  }
})
