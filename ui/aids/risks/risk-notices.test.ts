import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Risk } from '../../../common/records/risks.ts'
import { workItem } from '../../../test/support/page/work-item.ts'
import { keepRisks } from '../../core/risk-model.ts'
import { pageState } from '../../core/state/state.ts'
import { higherLayers } from '../higher-layers.ts'
import { noticeMustRisks } from './risk-notices.ts'

const told: unknown[] = []
const reported: unknown[] = []
let focused = false

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('document', { hasFocus: () => focused })
  vi.stubGlobal('fetch', async (_: string, { body }: { body: string }) => {
    const { props } = JSON.parse(body)
    reported.push(`${props.level} ${props.action}`)
    return Response.json({ ok: true })
  })
  Object.assign(higherLayers, { notificationsOn: () => true, notify: (...notice: unknown[]) => told.push(notice) })
  pageState.changes = ['a', 'b', 'c', 'open'].map((id) => workItem(id))
  pageState.openId = 'open'
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/** Loads risks with these keys, separated by spaces. Fixed ones end in "!". */
function load(changeId: string, keys: string, stale?: true): void {
  const risks = keys.split(' ').map(
    (key): Risk => ({
      key,
      tier: key.startsWith('check') ? 'check' : 'must',
      kind: 'money',
      headline: `\`${key}\` is paid twice`,
      text: '',
      cite: [],
      file: '',
      hunks: [],
      ...(key.endsWith('!') && { state: 'fixed' }),
    }),
  )
  keepRisks(changeId, { state: 'ready', risks: { risks, model: '', at: 0 }, marks: {}, stale })
  noticeMustRisks(changeId)
}

/** Returns the notifications since the last call. */
function notices(): unknown[] {
  vi.advanceTimersByTime(10_000)
  return told.splice(0)
}

test('notifies once about each risk to fix before merging, and combines several changes', () => {
  load('a', 'old', true)
  load('a', 'r1 r2 check gone!')
  expect(notices()).toEqual([['Before you merge: Change a', 'Money · r1 is paid twice · +1 more', 'a']])
  expect(reported.splice(0)).toEqual(['must fixed', 'must notified', 'must notified'])
  load('a', 'r1 r2 check gone!')
  expect([notices(), reported]).toEqual([[], []])

  // A newer notification about the same change replaces the previous one.
  load('b', 'r1')
  load('c', 'r1')
  vi.advanceTimersByTime(5000)
  load('b', 'r1 r2')
  vi.advanceTimersByTime(9000)
  expect(told).toEqual([])
  expect(notices()).toEqual([['Before you merge: 2 changes', 'c, b', 'c']])
})

test("doesn't notify about risks that the user has seen on the page", () => {
  focused = true
  load('open', 'r1')
  focused = false
  load('open', 'r1')
  expect(notices()).toEqual([])
  keepRisks('open', { state: 'none' })
  load('open', 'r1 r2')
  expect(notices()).toHaveLength(1)

  higherLayers.notificationsOn = () => false
  load('open', 'r3')
  higherLayers.notificationsOn = () => true
  load('open', 'r3 r4')
  expect(notices()).toEqual([['Before you merge: Change open', 'Money · r4 is paid twice', 'open']])
})
