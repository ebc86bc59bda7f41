import { expect, test, vi } from 'vitest'
import { startEngine } from '../../../test/support/engine.ts'
import { playAccountBackend } from '../../../test/support/services/account-backend.ts'
import { Account } from '../../account/sign-in/account.ts'
import { UsageEvents } from '../../account/usage/usage-events.ts'

const WALK = {
  title: 'Gift cards',
  steps: [
    { file: 'src/cart.ts', text: 'Takes cards.', hunks: [{ oldStart: 1, newStart: 1, lines: [['+', 'const a = 1']] }] },
    { file: '.env', text: 'Keys.', hunks: [{ oldStart: 1, newStart: 1, lines: [['+', 'KEY=1']] }] },
  ],
}
const PNG = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]).toString('base64')

/** Starts an engine with a simulated account backend. Usage events are recorded with the user's first name. */
async function startWithBackend() {
  const backend = await playAccountBackend()
  const account = new Account(backend)
  const usage = new UsageEvents({ enabled: false })
  const events: unknown[] = []
  const note = (event: unknown, props?: unknown) => {
    events.push([event, props, account.currentPerson()?.firstName])
    return true
  }
  vi.spyOn(usage, 'capture').mockImplementation(note)
  vi.spyOn(usage, 'reset').mockImplementation(() => void note('reset'))
  const engine = await startEngine({ account, usage, persist: false })
  return { backend, engine, call: engine.call, events }
}

async function signedIn() {
  const started = await startWithBackend()
  await started.call('/api/account/code', { email: 'ada@example.com', mode: 'signup', firstName: 'Ada', lastName: 'L' })
  const { code } = started.backend.mail
  const [, status] = await started.call('/api/account/verify', { email: 'ada@example.com', code })
  return { ...started, status }
}

test('signs in and out, and reports both as events of the user', async () => {
  const { call, events, engine, backend, status } = await signedIn()
  expect(status).toMatchObject({ required: true, person: { firstName: 'Ada' } })
  expect(await call('/api/account')).toEqual([200, status])
  expect(await call('/api/account/signout', {})).toEqual([200, { ok: true }])
  expect(await call('/api/account')).toEqual([200, { required: true, person: null }])
  expect(events).toEqual([
    ['sign-in email sent', { mode: 'signup' }, undefined],
    ['signed in', { method: 'code' }, 'Ada'],
    ['signed out', undefined, 'Ada'],
    ['reset', undefined, 'Ada'],
  ])

  const landing = `http://127.0.0.1:${new URL(engine.url).port}/account/signed-in`
  expect(backend.services.asked[0]?.path).toContain(encodeURIComponent(landing))
  const refusals: [string, object | undefined, number, string][] = [
    ['code', undefined, 405, 'Use POST.'],
    ['other', {}, 404, 'Not found.'],
    // Any mode but "signup" requests a code for an existing account.
    [
      'code',
      { email: 'bob@example.com', mode: 'Signup' },
      404,
      "There's no Quillo account for that email. Sign up instead.",
    ],
    ['verify', { code: '12 34' }, 400, 'Enter the 6-digit code from the email.'],
    ['share', { walk: 'a', walkthrough: WALK }, 401, 'Sign in first.'],
  ]
  for (const [path, data, code, error] of refusals) {
    expect(await call(`/api/account/${path}`, data)).toEqual([code, { error }])
  }
})

test('shares a walkthrough by a single link until it is withdrawn', async () => {
  const { call, events, backend } = await signedIn()
  const share = () => call('/api/account/share', { walk: 'change|cw|1', walkthrough: WALK })
  const [first, second] = await Promise.all([share(), share()])
  const [id] = backend.shares.keys()
  expect(first).toEqual([200, { share: expect.objectContaining({ id, steps: 1 }), hidden: 1 }])
  expect(second).toEqual(first)
  const { share: link } = first[1] as { share: object }
  expect(await share()).toEqual([200, { share: link, hidden: 0 }])
  expect(await call('/api/account/shares')).toEqual([200, { shares: { 'change|cw|1': link } }])
  expect(backend.shares.size).toBe(1)
  expect(events.at(-1)).toEqual(['walkthrough shared', { kind: 'comment', steps: 1 }, 'Ada'])

  backend.trouble('/functions/v1/share', { status: 500, json: { error: 'Not now.' } })
  expect(await call('/api/account/unshare', { walk: 'change|cw|1' })).toEqual([500, { error: 'Not now.' }])
  backend.trouble('/functions/v1/share', null)
  for (const walk of ['change|cw|1', 'change|cw|1', 'constructor', '']) {
    expect(await call('/api/account/unshare', { walk })).toEqual([200, { ok: true }])
  }
  expect([backend.shares.size, await call('/api/account/shares')]).toEqual([0, [200, { shares: {} }]])
  await share()
  expect([...backend.shares.keys()]).not.toContain(id)

  const refusals = [
    [{ walk: 'a\nb', walkthrough: WALK }, 'Not a walkthrough.'],
    [{ walk: 'constructor', walkthrough: {} }, 'Nothing in this walkthrough can be shared.'],
  ] as const
  for (const [data, error] of refusals) expect(await call('/api/account/share', data)).toEqual([400, { error }])
})

test('sends feedback and usage events', async () => {
  const { call, events, backend } = await signedIn()
  const note = {
    message: ' Nice ',
    kind: 'love',
    screenshot: { data: PNG, text: 'shown' },
    context: { view: 'map', path: '/x' },
  }
  expect(await call('/api/account/feedback', note)).toEqual([200, { ok: true, id: 'note-1' }])
  expect(backend.notes).toEqual([{ ...note, message: 'Nice', contactOk: false, context: { view: 'map' } }])
  expect(events.at(-1)).toEqual(['feedback sent', { kind: 'love' }, 'Ada'])
  expect(await call('/api/account/feedback', { message: '' })).toMatchObject([400, {}])

  expect(await call('/api/usage', { event: 'app opened', props: { surface: 'browser' } })).toEqual([200, { ok: true }])
  expect(events.at(-1)).toEqual(['app opened', { surface: 'browser' }, 'Ada'])
})
