import { existsSync, statSync } from 'node:fs'
import { afterEach, expect, test, vi } from 'vitest'
import { DEFAULT_FILE_MODEL, DEFAULT_MODEL } from '../../../common/model-names.ts'
import { scratchHome } from '../../../test/support/scratch.ts'
import { type AccountBackend, playAccountBackend } from '../../../test/support/services/account-backend.ts'
import { home } from '../../base/state/home.ts'
import { Account, type AccountOptions } from './account.ts'
import { defaultTokenStore } from './token-store.ts'

const ADA = { email: 'ada@example.com', firstName: 'Ada', lastName: 'Lovelace' }
const REDIRECT = 'http://127.0.0.1:4317/account/signed-in'
const OUT_OF_REACH = "Couldn't reach Quillo's servers. Check your connection and try again."
const MINUTE = 60_000

afterEach(() => vi.unstubAllEnvs())

const connect = ({ url, key }: AccountBackend, options: AccountOptions = {}) => new Account({ url, key, ...options })

/** Signs Ada up on a new machine. */
async function signUp(options: AccountOptions = {}) {
  scratchHome()
  const backend = await playAccountBackend()
  const account = connect(backend, options)
  await account.requestCode({ ...ADA, mode: 'signup', redirectTo: REDIRECT })
  await account.verify(ADA.email, backend.mail.code)
  return { backend, account, calls: (path: string) => backend.calls().filter((call) => call.endsWith(path)).length }
}

test('requires a sign-in only if a backend is configured', async () => {
  expect(await new Account().status()).toEqual({ required: false, person: null })
  vi.stubEnv('QUILLMAP_SUPABASE_URL', 'https://accounts.example.com/')
  expect(new Account().required).toBe(false)
  vi.stubEnv('QUILLMAP_SUPABASE_KEY', 'publishable')
  expect(new Account()).toMatchObject({ required: true, aiUrl: 'https://accounts.example.com/functions/v1/ai' })
  expect(new Account({ required: false }).required).toBe(false)
})

test('signs up with the mailed code, stays signed in, and signs out', async () => {
  scratchHome()
  const backend = await playAccountBackend()
  const account = connect(backend)
  expect(await account.status()).toEqual({ required: true, person: null })
  await account.requestCode({
    email: ' Ada@Example.com ',
    mode: 'signup',
    firstName: 'Ada ',
    lastName: 'Lovelace',
    redirectTo: REDIRECT,
  })
  expect(backend.services.asked.at(-1)).toMatchObject({
    path: `/auth/v1/otp?redirect_to=${encodeURIComponent(REDIRECT)}`,
    body: { email: ADA.email, create_user: true, data: { first_name: 'Ada', last_name: 'Lovelace' } },
  })
  const { code } = backend.mail
  await expect(account.verify(ADA.email, '12345')).rejects.toMatchObject({ status: 400 })
  const signedIn = await account.verify('Ada@example.com', `${code.slice(0, 3)} ${code.slice(3)}`)
  expect(signedIn).toEqual({ required: true, person: { id: expect.any(String), ...ADA } })
  expect(statSync(home('account-token.json')).mode & 0o777).toBe(0o600)
  expect(statSync(home('account.json')).mode & 0o777).toBe(0o600)

  const restarted = connect(backend)
  expect(restarted.currentPerson()).toEqual(signedIn.person)
  expect(await restarted.status()).toEqual(signedIn)

  await restarted.signOut()
  expect(restarted.currentPerson()).toBeNull()
  expect(await restarted.status()).toEqual({ required: true, person: null })
  expect([existsSync(home('account-token.json')), existsSync(home('account.json'))]).toEqual([false, false])
  await expect.poll(() => backend.calls()).toContain('POST /auth/v1/logout')
})

test('accepts a mailed link if it is pasted, or clicked once within an hour', async () => {
  scratchHome()
  const backend = await playAccountBackend()
  let now = Date.now()
  const account = connect(backend, { now: () => now })
  const ask = () => account.requestCode({ ...ADA, mode: 'signup', redirectTo: REDIRECT })
  await ask()
  expect(await account.verify('', backend.mail.link)).toMatchObject({ person: ADA })
  const unknown = `${backend.url}/auth/v1/verify?token_hash=0123-4567`
  await expect(account.verify('', unknown)).rejects.toMatchObject({ message: 'That link is wrong or has expired.' })

  const click = async () => {
    const landed = await fetch(backend.mail.link, { redirect: 'manual' })
    const given = new URLSearchParams(new URL(landed.headers.get('location') ?? '').hash.slice(1))
    return { accessToken: given.get('access_token') ?? '', refreshToken: given.get('refresh_token') ?? '' }
  }
  const notAsked = { message: 'Sign in from the Quillo app, then use the newest email.', status: 403 }
  await ask()
  const session = await click()
  expect(await account.acceptLink(session)).toMatchObject({ person: ADA })
  await expect(account.acceptLink(session)).rejects.toMatchObject(notAsked)
  await ask()
  now += 61 * MINUTE
  await expect(account.acceptLink(await click())).rejects.toMatchObject(notAsked)
  await expect(account.acceptLink({ accessToken: 'x', refreshToken: 'y' })).rejects.toMatchObject({ status: 401 })
})

test('exchanges the refresh token once for all callers, shortly before the access token expires', async () => {
  let now = Date.now()
  const { account, calls } = await signUp({ now: () => now })
  const first = await account.token()
  now += 58 * MINUTE
  expect(await account.token()).toBe(first)
  now += MINUTE + 1
  const [second, same] = await Promise.all([account.token(), account.token()])
  expect(second).not.toBe(first)
  expect([same, calls('/auth/v1/token')]).toEqual([second, 1])
})

test('signs out when the backend ends the session, but not when the backend fails', async () => {
  const { backend, account } = await signUp()
  const { person } = await account.status()
  const impatient = connect(backend, { waitMs: 200 })
  const told = vi.fn()
  account.onSignedOut(told)
  for (const trouble of ['silence', { status: 503 }, { status: 429 }] as const) {
    backend.trouble('/auth/v1/token', trouble)
    const asking = trouble === 'silence' ? impatient : account
    await expect(asking.renew()).rejects.toMatchObject({ message: OUT_OF_REACH, status: 503 })
    expect(await asking.status()).toEqual({ required: true, person, offline: true })
  }
  backend.trouble('/auth/v1/token', null)
  expect(told).not.toHaveBeenCalled()
  backend.endSessions()
  expect(await account.renew()).toBeNull()
  expect(told).toHaveBeenCalledOnce()
  expect(account.currentPerson()).toBeNull()
  expect([existsSync(home('account-token.json')), existsSync(home('account.json'))]).toEqual([false, false])
})

test('stays signed out when earlier requests finish later', async () => {
  const { backend, account } = await signUp()
  const store = defaultTokenStore()
  const checking = account.status()
  await account.signOut()
  expect(await checking).toEqual({ required: true, person: null })
  expect(account.currentPerson()).toBeNull()

  await account.requestCode({ ...ADA, mode: 'login', redirectTo: REDIRECT })
  await account.verify(ADA.email, backend.mail.code)
  const renewing = account.renew()
  await account.signOut()
  expect([await renewing, await store.get()]).toEqual([null, null])
})

test('uses the next token if another process has stored one', async () => {
  const { backend, account } = await signUp()
  const store = defaultTokenStore()
  const stale = await store.get()
  await connect(backend).token()
  const next = (await store.get()) ?? ''
  // The engine reads the token just before the other process stores the next one.
  const get = vi.fn(store.get).mockResolvedValueOnce(stale)
  const engine = connect(backend, { store: { ...store, get } })
  expect(await engine.token()).toMatch(/^access-/)
  expect(await store.get()).not.toBe(next)
  expect(await account.status()).toMatchObject({ person: ADA })
})

test('calls the functions of the backend for the signed-in user', async () => {
  const { backend, account, calls } = await signUp()
  const id = await account.share('sealed')
  expect([...backend.shares]).toEqual([[id, 'sealed']])
  await account.unshare(id)
  expect(backend.shares.size).toBe(0)
  await expect(account.unshare(id)).rejects.toMatchObject({ message: 'No such walkthrough.', status: 404 })

  const before = calls('/functions/v1/share')
  backend.trouble('/functions/', { status: 401 })
  await expect(account.share('sealed')).rejects.toMatchObject({ message: 'share failed (401).', status: 401 })
  expect([calls('/functions/v1/share') - before, calls('/auth/v1/token')]).toEqual([2, 1])
  backend.endSessions()
  await expect(account.share('sealed')).rejects.toMatchObject({
    message: 'You were signed out of Quillo. Sign in again.',
  })
  await expect(account.share('sealed')).rejects.toMatchObject({ message: 'Sign in first.', status: 401 })
})

test('returns the models of the hosted AI at once, and new ones after about a minute', async () => {
  let now = Date.now()
  const { backend, account } = await signUp({ now: () => now })
  const known = account.aiModels()
  expect(known).toEqual({ model: DEFAULT_MODEL, fileModel: DEFAULT_FILE_MODEL, riskModel: DEFAULT_MODEL })
  backend.models = { story: 'a/story', other: 'b/other' }
  now += MINUTE + 1
  expect(account.aiModels()).toEqual(known)
  await vi.waitFor(
    () => expect(account.aiModels()).toEqual({ ...known, model: 'a/story', riskModel: 'a/story' }),
    30_000,
  )
})
