import { beforeEach, expect, test } from 'vitest'
import type { Risk } from '../../common/records/risks.ts'
import { sampleChange } from '../../test/support/page/sample-change.ts'
import {
  keepMark,
  keepRisks,
  openMustRisks,
  riskLine,
  riskState,
  riskWalkLink,
  shownRisks,
  stepCheckRisks,
  tourRisks,
} from './risk-model.ts'
import { aidsState } from './state/aids-state.ts'
import { pageState } from './state/state.ts'
import { tourState, walkthroughCache } from './walk-model.ts'

const ORDERS = 'src/services/OrderService.ts'
const CARDS = 'src/services/GiftCardService.ts'
const CALLER = 'src/handlers/placeOrder.ts'

function risk(key: string, more: Partial<Risk> = {}): Risk {
  return { key, tier: 'check', kind: 'data', headline: '', text: '', cite: [], file: ORDERS, hunks: [0], ...more }
}

function found(...risks: Risk[]): void {
  keepRisks('a', { state: 'ready', risks: { risks, model: '', at: 1 }, marks: {} })
}

const keys = (risks: readonly Risk[]) => risks.map(({ key }) => key).join(' ')

beforeEach(() => {
  Object.assign(pageState, { openId: 'a', analysisOf: 'a', analysis: sampleChange() })
  aidsState.aiDisabled = false
  tourState.tour = null
})

test('hides risks that repeat a listed issue, unless they must be fixed before merging', () => {
  const cite = [{ file: CALLER, line: 14 }]
  found(
    risk('must', { tier: 'must', cite }),
    risk('cited', { cite }),
    risk('beside', { cite: [{ file: CALLER, line: 15 }] }),
    risk('before', { cite: [{ ...cite[0]!, old: true }] }),
    risk('named', { text: 'Then `totalOf()` gets too little' }),
    risk('elsewhere', { file: CARDS, text: 'Then `totalOf()` gets too little' }),
  )
  expect(keys(shownRisks())).toBe('must beside before elsewhere')
})

test('hides risks that are marked or fixed, and all while AI is off', () => {
  found(risk('a', { tier: 'must' }), risk('b', { tier: 'must' }), risk('c', { tier: 'must', state: 'fixed' }))
  expect(keys(openMustRisks())).toBe('a b')
  keepMark('a', 'a', 'checked')
  keepMark('a', 'b', 'wrong')
  expect([keys(shownRisks()), keys(openMustRisks())]).toEqual(['a c', ''])
  keepMark('a', 'b', null)
  expect(keys(openMustRisks())).toBe('b')
  aidsState.aiDisabled = true
  expect(shownRisks()).toEqual([])
})

test('keeps risks while a new review is running or has failed', () => {
  found(risk('a'))
  expect(keepRisks('a', { state: 'error', error: 'No connection' })).toBe(true)
  expect([keys(shownRisks()), riskState()!.error]).toEqual(['a', 'No connection'])
  expect(keepRisks('a', { state: 'working' })).toBe(true)
  expect([keys(shownRisks()), riskState()!.error]).toEqual(['a', undefined])
  expect(keepRisks('a', { state: 'working' })).toBe(false)
  keepRisks('a', { state: 'none' })
  expect(shownRisks()).toEqual([])
})

test.each<[number | undefined, Partial<Risk>]>([
  [
    7,
    {
      cite: [
        { file: CARDS, line: 3 },
        { file: ORDERS, line: 5, old: true },
        { file: ORDERS, line: 7 },
      ],
    },
  ],
  [14, { hunks: [3, 0] }],
  [undefined, { hunks: [3] }],
  [undefined, { file: 'gone.ts' }],
])('returns line %s for a risk', (line, more) => {
  expect(riskLine(risk('a', more))).toBe(line)
})

test('sorts the risks of a walkthrough by step, and links the others to their files', () => {
  const step = (file: string) => ({ file, hunks: [0], text: '' })
  const steps = [step(CARDS), step(ORDERS)]
  walkthroughCache.set('a|part|1', {
    state: 'ready',
    walkthrough: { intro: '', steps, leftOut: 0, model: '', at: 0 },
  })
  found(
    risk('out', { part: 1, file: 'schema.graphql' }),
    risk('other part', { part: 0 }),
    risk('late', { part: 1 }),
    risk('late too', { part: 1, tier: 'must', file: 'schema.graphql', also: [{ file: ORDERS, hunks: [] }] }),
    risk('early', { part: 1, file: CARDS }),
    risk('fixed', { part: 1, state: 'fixed' }),
  )
  expect(tourRisks()).toEqual([])
  tourState.tour = { at: 'a', step: 2, part: 1 }
  expect(keys(tourRisks())).toBe('early late late too fixed out')
  expect(keys(stepCheckRisks())).toBe('late')
  expect([tourRisks()[1]!, tourRisks()[4]!].map(riskWalkLink)).toEqual([
    { label: 'Step 2', tip: 'Go to step 2 · OrderService.ts' },
    { label: 'schema.graphql', tip: 'Not in this walkthrough · opens schema.graphql' },
  ])
  walkthroughCache.clear()
  expect(riskWalkLink(risk('a'))).toEqual({ label: 'OrderService.ts', tip: 'Open OrderService.ts:14' })
})
