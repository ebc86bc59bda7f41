import { expect, test } from 'vitest'
import { hunk } from '../../../test/support/page/sample-change.ts'
import { numberedPatches } from '../prompts/numbered-patches.ts'
import { clip, riskKey, shapeRisks } from './risk-answers.ts'
import type { FoundRisk } from './risk-types.ts'
import { type Grounds, judgeRisks } from './risk-verdicts.ts'

const PAY = 'src/pay.ts'
const hunks = new Map([
  [
    PAY,
    [
      hunk(10, 10, ' function pay(order) {\n-  requireOwner(order)\n+  charge(order.total)\n }'),
      hunk(40, 40, '+  // The owner was checked\n+  refund(order)'),
    ],
  ],
  ['test/pay.test.ts', [hunk(1, 1, '+pay(draft)')]],
  ['scripts/pay.ts', [hunk(1, 1, '+chargeAll()')]],
])
const shown = { ...numberedPatches([...hunks.keys()], hunks), hunks }
const read = (...risks: object[]) => shapeRisks({ risks }, shown, 5)

test.each<[string, object, object | undefined]>([
  [
    'removes backticks around unknown names',
    {
      text: ' `charge()`\n runs before `checkOwner` ',
      areas: ['[H0]'],
      cite: ['`src/pay.ts:11-12`'],
      unless: 'Who pays',
    },
    { text: '`charge()` runs before checkOwner', cite: [{ file: PAY, line: 11 }], hunks: [0], verify: 'Who pays' },
  ],
  [
    'finds the area of a line',
    { text: 'Anyone pays', headline: 'Anyone', kind: 'security', tier: 'must', cite: 'src/pay.ts:(11)' },
    { tier: 'must', kind: 'security', headline: 'Anyone', cite: [{ file: PAY, line: 11, old: true }], hunks: [0] },
  ],
  [
    'corrects a line number that is off by two',
    { text: 'It fails', areas: 1, cite: ['src/pay.ts:14', 'src/pay.ts:12', 'src/pay.ts:99'] },
    { tier: 'check', kind: 'behavior', cite: [{ file: PAY, line: 12, snapped: true }], hunks: [1] },
  ],
  [
    'makes a serious risk without a line a "check" at the first change',
    { text: 'Money is lost', kind: 'money', tier: 'must', areas: ['h1', 'H1', 'H2'] },
    { tier: 'check', headline: 'Money is lost', cite: [{ file: PAY, line: 40, snapped: true }], hunks: [1] },
  ],
  ['ignores other risks without a line', { text: 'It looks odd', areas: ['H0'] }, undefined],
  ['ignores empty and unknown marks', { text: 'Money is lost', kind: 'money', areas: ['', null, 'H9'] }, undefined],
  [
    'ignores risks in tests',
    { text: 'It fails', tier: 'must', kind: 'breaks', areas: ['H2'], cite: ['src/pay.ts:11'] },
    undefined,
  ],
  ['ignores risks without a text', { text: 3, areas: ['H0'], cite: ['src/pay.ts:11'] }, undefined],
])('reads a reported risk: %s', (_, entry, expected) => {
  expect(read(entry)).toEqual(expected ? [expect.objectContaining({ ...expected, file: PAY })] : [])
})

test('reads each risk once, and ignores invalid entries', () => {
  const cite = ['src/pay.ts:11']
  expect(
    read({ text: 'It fails', cite }, { text: 'Again', cite }, { text: 'It fails', cite: ['src/pay.ts:41'] }),
  ).toHaveLength(1)
  for (const answer of [null, 'risks', { risks: 'none' }, { risks: [null, 3, []] }]) {
    expect(shapeRisks(answer, shown, 5)).toEqual([])
  }
})

test('identifies a risk by its code, and also by its line if the code is too short', () => {
  const risk = { file: PAY, kind: 'money', text: 'It fails' } as const
  const keyAt = (line: number, code: string, text: string = risk.text) => riskKey({ ...risk, text, code, line })
  expect(keyAt(3, 'charge(order.total)')).toBe(keyAt(9, 'charge(order.total)', 'Worded otherwise'))
  expect(keyAt(3, '}')).not.toBe(keyAt(9, '}'))
  expect(keyAt(3, '')).toBe(riskKey(risk))
  expect(clip(`${'word '.repeat(11)}and more`, 60)).toBe(`${'word '.repeat(11)}and…`)
})

const found: FoundRisk = {
  tier: 'must',
  kind: 'money',
  headline: 'Paid twice',
  text: 'When two pay, both are charged',
  cite: [{ file: PAY, line: 11 }],
  file: PAY,
  hunks: [0],
  key: 'a',
}
const standing = { ...found, standing: true } as const
const behavior = { ...found, kind: 'behavior', tier: 'check' } as const
const grounds: Grounds = { ...shown, callers: new Set(['src/shop.ts:3']) }
grounds.sent.set('src/shop.ts:3', 'pay(order)').set('src/shop.ts:9', 'lock(order)')

const MUST = { verdict: 'real', tier: 'must' }
const not = (because_cite: string) => ({ verdict: 'not_real', because_cite })

test.each<[string, FoundRisk, object, object | undefined, object | undefined]>([
  [
    'a "must" if both answers agree',
    found,
    { ...MUST, id: 1 },
    { verdict: 'keep', tier: 'must' },
    { tier: 'must', cite: found.cite },
  ],
  ['a "check" without a vote', found, MUST, undefined, { tier: 'check' }],
  ['a "check" if the vote is about another report', found, MUST, { ...MUST, id: 2 }, { tier: 'check' }],
  [
    'a "check" if only an unchanged line proves it',
    found,
    { ...MUST, cite: ['src/shop.ts:9'] },
    MUST,
    { tier: 'check' },
  ],
  [
    'a "must" if a caller proves it',
    found,
    { ...MUST, cite: ['src/shop.ts:3'], kind: 'breaks' },
    MUST,
    { tier: 'must', kind: 'breaks' },
  ],
  [
    'a "check" if the line number was corrected',
    found,
    { ...MUST, cite: ['src/pay.ts:43'] },
    MUST,
    { tier: 'check', cite: [{ file: PAY, line: 41 }] },
  ],
  ['a "check" in a script', { ...found, file: 'scripts/pay.ts' }, MUST, MUST, { tier: 'check' }],
  ['keeps a serious kind', found, { ...MUST, kind: 'behavior' }, MUST, { tier: 'must', kind: 'money' }],
  ['dropped if code refutes it', found, not('src/shop.ts:9'), MUST, undefined],
  [
    'kept if only a comment refutes it',
    found,
    not('src/pay.ts:40'),
    MUST,
    { tier: 'check', verify: 'Check the code around `src/pay.ts:11`.' },
  ],
  ['kept if only its own line refutes it', found, not('src/pay.ts:12'), MUST, { tier: 'check', text: found.text }],
  ['dropped if the verdict is uncertain', behavior, { verdict: 'perhaps' }, undefined, undefined],
  [
    'kept if the verdict is uncertain, but the kind is serious',
    behavior,
    { kind: 'data', text: 'Data is lost' },
    undefined,
    { kind: 'data', text: 'Data is lost' },
  ],
  ['keeps the last "must" if no line refutes it', standing, not(''), undefined, { tier: 'must' }],
  [
    'marks the last "must" as fixed if a line refutes it',
    standing,
    not('src/shop.ts:9'),
    undefined,
    { tier: 'must', state: 'fixed', fixedAt: { file: 'src/shop.ts', line: 9 } },
  ],
  [
    'lowers the last "must" if the verdict says so',
    standing,
    { verdict: 'real', tier: 'check' },
    undefined,
    { tier: 'check' },
  ],
  [
    'marks the last "must" as unconfirmed if its line was not shown',
    { ...standing, cite: [{ file: PAY, line: 400 }] },
    {},
    undefined,
    { tier: 'must', state: 'unconfirmed' },
  ],
])('judges a risk: %s', (_, risk, check, vote, expected) => {
  const answer = (verdict: object | undefined) => verdict && { verdicts: [verdict] }
  expect(judgeRisks([risk], answer(check), answer(vote), grounds)).toEqual(
    expected ? [expect.objectContaining(expected)] : [],
  )
})

test('sorts risks by tier, then by evidence', () => {
  const named = (headline: string, risk = found) => ({ ...risk, headline })
  const risks = [named('unsure'), named('elsewhere'), named('proven'), named('stands', standing)]
  const verdicts = [{}, { ...MUST, cite: ['src/shop.ts:9'] }, MUST, {}]
  expect(judgeRisks(risks, { verdicts }, undefined, grounds).map(({ headline }) => headline)).toEqual([
    'stands',
    'proven',
    'elsewhere',
    'unsure',
  ])
})
