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
    'names that were not shown lose their backticks',
    {
      text: ' `charge()`\n runs before `checkOwner` ',
      areas: ['[H0]'],
      cite: ['`src/pay.ts:11-12`'],
      unless: 'Who pays',
    },
    { text: '`charge()` runs before checkOwner', cite: [{ file: PAY, line: 11 }], hunks: [0], verify: 'Who pays' },
  ],
  [
    'a line tells the area',
    { text: 'Anyone pays', headline: 'Anyone', kind: 'security', tier: 'must', cite: 'src/pay.ts:(11)' },
    { tier: 'must', kind: 'security', headline: 'Anyone', cite: [{ file: PAY, line: 11, old: true }], hunks: [0] },
  ],
  [
    'a number that is off by two is moved',
    { text: 'It fails', areas: 1, cite: ['src/pay.ts:14', 'src/pay.ts:12', 'src/pay.ts:99'] },
    { tier: 'check', kind: 'behavior', cite: [{ file: PAY, line: 12, snapped: true }], hunks: [1] },
  ],
  [
    'a serious one without a line is anchored, and only worth checking',
    { text: 'Money is lost', kind: 'money', tier: 'must', areas: ['h1', 'H1', 'H2'] },
    { tier: 'check', headline: 'Money is lost', cite: [{ file: PAY, line: 40, snapped: true }], hunks: [1] },
  ],
  ['any other needs a line', { text: 'It looks odd', areas: ['H0'] }, undefined],
  ['an empty mark is no area', { text: 'Money is lost', kind: 'money', areas: ['', null, 'H9'] }, undefined],
  [
    'tests reach nobody',
    { text: 'It fails', tier: 'must', kind: 'breaks', areas: ['H2'], cite: ['src/pay.ts:11'] },
    undefined,
  ],
  ['a text is needed', { text: 3, areas: ['H0'], cite: ['src/pay.ts:11'] }, undefined],
])('reads a reported risk: %s', (_, entry, expected) => {
  expect(read(entry)).toEqual(expected ? [expect.objectContaining({ ...expected, file: PAY })] : [])
})

test('reads each risk once, and nothing of another shape', () => {
  const cite = ['src/pay.ts:11']
  expect(
    read({ text: 'It fails', cite }, { text: 'Again', cite }, { text: 'It fails', cite: ['src/pay.ts:41'] }),
  ).toHaveLength(1)
  for (const answer of [null, 'risks', { risks: 'none' }, { risks: [null, 3, []] }]) {
    expect(shapeRisks(answer, shown, 5)).toEqual([])
  }
})

test('names a risk by its code, and by its line only where the code could stand anywhere', () => {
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
  ['both say so', found, { ...MUST, id: 1 }, { verdict: 'keep', tier: 'must' }, { tier: 'must', cite: found.cite }],
  ['there is no vote', found, MUST, undefined, { tier: 'check' }],
  ['the vote is about another report', found, MUST, { ...MUST, id: 2 }, { tier: 'check' }],
  ['an unchanged line proves nothing', found, { ...MUST, cite: ['src/shop.ts:9'] }, MUST, { tier: 'check' }],
  [
    'but a caller does',
    found,
    { ...MUST, cite: ['src/shop.ts:3'], kind: 'breaks' },
    MUST,
    { tier: 'must', kind: 'breaks' },
  ],
  [
    'a moved number does not',
    found,
    { ...MUST, cite: ['src/pay.ts:43'] },
    MUST,
    { tier: 'check', cite: [{ file: PAY, line: 41 }] },
  ],
  ['a script holds up nobody', { ...found, file: 'scripts/pay.ts' }, MUST, MUST, { tier: 'check' }],
  ['a serious kind stays serious', found, { ...MUST, kind: 'behavior' }, MUST, { tier: 'must', kind: 'money' }],
  ['code shows it wrong', found, not('src/shop.ts:9'), MUST, undefined],
  [
    'a comment does not',
    found,
    not('src/pay.ts:40'),
    MUST,
    { tier: 'check', verify: 'Check the code around `src/pay.ts:11`.' },
  ],
  ['nor does its own line', found, not('src/pay.ts:12'), MUST, { tier: 'check', text: found.text }],
  ['nobody is sure', behavior, { verdict: 'perhaps' }, undefined, undefined],
  [
    'nobody is sure, but it is serious',
    behavior,
    { kind: 'data', text: 'Data is lost' },
    undefined,
    { kind: 'data', text: 'Data is lost' },
  ],
  ['it stands, and nothing clears it', standing, not(''), undefined, { tier: 'must' }],
  [
    'it stands, and a line clears it',
    standing,
    not('src/shop.ts:9'),
    undefined,
    { tier: 'must', state: 'fixed', fixedAt: { file: 'src/shop.ts', line: 9 } },
  ],
  ['it stands, and is less than it seemed', standing, { verdict: 'real', tier: 'check' }, undefined, { tier: 'check' }],
  [
    'it stands, but its line was not seen',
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

test('puts first what has to be known, then what is proven best', () => {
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
