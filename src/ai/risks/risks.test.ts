import { expect, test } from 'vitest'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { Risk } from '../../../common/records/risks.ts'
import type { WalkPlan } from '../../../common/records/walkthrough.ts'
import { hunk, sampleChange } from '../../../test/support/page/sample-change.ts'
import { scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { answerTo, shapeIn } from '../../../test/support/services/model-answers.ts'
import { playModels, useKey } from '../../../test/support/services/models.ts'
import { analyze } from '../../analysis/analyze.ts'
import { keyOf } from '../cache/cache-keys.ts'
import { storeLast } from '../cache/earlier.ts'
import type { Complete } from '../models/model-client.ts'
import { type ModelSettings, storySettings } from '../models/model-settings.ts'
import { changeRisks } from './risks.ts'
import type { RiskOptions } from './walk-risks.ts'

const SETTINGS: ModelSettings = { apiKey: 'k', model: 'big', fileModel: 'small', riskModel: 'careful' }
const TOKEN = `ghp_${'a1B2c3D4e5F6g7H8'.repeat(2)}`
const said = { commits: '- 1234567 Refund at once', prBody: '', chat: '', touched: new Map<string, string[]>() }

const RULES = { atlas: null, notAProblem: [], generate: true }

const optionsFor = (repo: string, analysis: Analysis) => ({
  repo,
  worktree: repo,
  change: 'c',
  analysis,
  context: async () => said,
  ...RULES,
})

test('finds what a change breaks and which secrets it adds, without sending them', async () => {
  const models = await playModels()
  useKey(models)
  models.secrets.push(TOKEN)
  const refund = (guard: string) => `export function refund(order) {\n${guard}  return pay(order)\n}\n`
  const repo = scratchRepo({
    'src/refund.ts': refund('  requireOwner(order)\n'),
    'src/fees.ts': 'export const feesOf = (order) => order.total\n',
    'src/shop.ts': "import { feesOf } from './fees'\nshow(feesOf(order))\n",
  })
  writeFiles(repo, {
    'src/refund.ts': refund(''),
    'src/fees.ts': 'export const bankFees = 1\n',
    'src/pay.ts': `export const pay = () => call('${TOKEN}')\n`,
  })
  const analysis = analyze(repo, { base: 'HEAD' })
  const options = { ...optionsFor(repo, analysis), settings: storySettings()! }

  expect(await changeRisks({ ...options, generate: false })).toBeNull()
  const found = await changeRisks(options)
  expect(found).toMatchObject({
    model: 'played/risk',
    risks: [
      { tier: 'must', kind: 'security', by: 'quillo', file: 'src/pay.ts' },
      { tier: 'must', kind: 'security', file: 'src/refund.ts', cite: [{ line: 2, old: true }] },
      { tier: 'must', kind: 'breaks', cite: [{ file: 'src/shop.ts', line: 1 }] },
    ],
  })
  expect(models.asked.map(({ shape }) => shape)).toEqual(['risks', 'verdicts', 'verdicts'])
  expect(await changeRisks({ ...options, analysis: structuredClone(analysis) })).toEqual(found)
  expect(models.asked).toHaveLength(3)
})

test('shows removed checks and called functions to both reviewers, but none that only have the same name', async () => {
  const fn = (name: string, body: string) => `export function ${name}(order) {\n  ${body}\n}\n`
  const refund = (check: string) => `import { requireOwner } from './access'\n${fn('refund', `${check}return 1`)}`
  const repo = scratchRepo({
    'src/access.ts': fn('requireOwner', 'if (order.owner !== me()) throw new Error()'),
    'src/legacy/access.ts': fn('requireOwner', 'return true'),
    'src/pay.ts': fn('pay', 'bank.send(order.total)'),
    'src/legacy/pay.ts': fn('pay', 'return false'),
    'src/refund.ts': refund('requireOwner(order)\n  '),
    'src/close.ts': `import { pay } from './pay'\n${fn('close', 'return 2')}`,
  })
  writeFiles(repo, {
    'src/refund.ts': refund(''),
    'src/close.ts': `import { pay } from './pay'\n${fn('close', 'return pay(order)')}`,
  })
  const prompts: string[] = []
  const report = { ...PAID, text: 'When two close it, `pay` pays twice', cite: ['src/close.ts:3'] }
  const complete: Complete = async (_, prompt) => {
    prompts.push(prompt)
    return JSON.stringify(prompts.length === 1 ? { risks: [report] } : verdicts(REAL))
  }
  const analysis = analyze(repo, { base: 'HEAD' })
  const options = { ...optionsFor(repo, analysis), settings: SETTINGS, complete }
  expect(short((await changeRisks(options))!.risks)).toEqual(['Paid twice must'])
  expect(prompts).toHaveLength(3)
  for (const prompt of prompts) {
    expect(prompt).toContain('- (3)|   requireOwner(order)')
    expect(prompt).toMatch(/called by the change · `pay` · src\/pay.ts:1-3\n.*\n.*bank.send/)
    expect(prompt).toMatch(/no longer called here · `requireOwner` · src\/access.ts:1-3\n.*\n.*order.owner/)
    expect(prompt).not.toContain('src/legacy')
  }
})

/** Creates a change that adds a line to each of these files. */
function changeOf(lines: Record<string, string>): Analysis {
  const files = Object.entries(lines).map(([path, text]) => ({
    ...{ path, status: 'modified' as const, layer: 'service' as const, added: 1, removed: 0 },
    hunks: [hunk(0, 1, `+${text}`)],
  }))
  return { ...sampleChange(), nodes: [], edges: [], entries: [], ops: [], impacted: [], patterns: [], files }
}

/** Plays these answers in turn, and records the prompts. Fails when there is no answer left. */
function reviewer(name: string) {
  const prompts: string[] = []
  const review = async (lines: Record<string, string>, answers: object[], more: Partial<RiskOptions> = {}) => {
    const complete: Complete = async (_, prompt) => {
      prompts.push(prompt)
      const answer = answers.shift()
      if (!answer) throw new Error('Nobody answers')
      return JSON.stringify(answer)
    }
    const options = {
      repo: name,
      worktree: '',
      change: 'c',
      analysis: changeOf(lines),
      settings: SETTINGS,
      context: async () => said,
    }
    const set = await changeRisks({ ...options, ...RULES, complete, ...more })
    return set!.risks
  }
  return { prompts, review }
}

const PAID = { tier: 'must', kind: 'money', headline: 'Paid twice', text: 'When two pay, both pay', cite: ['a.ts:1'] }
const ODD = { tier: 'check', kind: 'behavior', headline: 'Odd', text: 'When it rains, it pours', cite: ['b.ts:1'] }
const verdicts = (...list: object[]) => ({ verdicts: list })
const REAL = { verdict: 'real', tier: 'must' }
const short = (risks: readonly Risk[]) =>
  risks.map(({ headline, tier, state }) => [headline, tier, state].join(' ').trim())

test('keeps a "must" until a line shows that it is fixed, and a "check" while its line is unchanged', async () => {
  const { review, prompts } = reviewer('standing')
  const files = { 'a.ts': 'charge(order.total)', 'b.ts': 'if (rain) pour(water)', 'c.ts': 'lock(order) // 1' }
  const found = { risks: [PAID, ODD] }
  const both = verdicts(REAL, { verdict: 'real', tier: 'check' })
  expect(short(await review(files, [found, both, both]))).toEqual(['Paid twice must', 'Odd check'])

  // Neither is reported again. The "must" is checked once more, and the "check" stays.
  files['c.ts'] = 'lock(order) // 2'
  expect(short(await review(files, [{ risks: [] }, verdicts({})]))).toEqual(['Paid twice must', 'Odd check'])
  expect(prompts.at(-1)).toContain(
    '1. [money, proposed must] Paid twice: When two pay, both pay · cites a.ts:1 · in a.ts · from the last version',
  )

  files['b.ts'] = 'if (snow) pour(water)'
  const cleared = verdicts({ verdict: 'not_real', because_cite: 'c.ts:1' })
  expect(short(await review(files, [{ risks: [] }, cleared]))).toEqual(['Paid twice must fixed'])
  files['c.ts'] = 'lock(order) // 3'
  expect(await review(files, [{ risks: [] }])).toEqual([])

  // A "check" that is reported again and refuted is dropped, although its line is unchanged.
  expect(short(await review({ 'b.ts': 'pour(water, glass)' }, [{ risks: [ODD] }, verdicts(REAL), {}]))).toEqual([
    'Odd check',
  ])
  const wrong = verdicts({ verdict: 'not_real' })
  expect(await review({ 'b.ts': 'pour(water, glass)', 'd.ts': 'go()' }, [{ risks: [ODD] }, wrong])).toEqual([])
})

test('requires a second opinion for a "must", and asks for a missing one', async () => {
  const { review, prompts } = reviewer('votes')
  const found = { risks: [PAID, { ...ODD, kind: 'data' }] }
  const lines = { 'a.ts': 'charge(order.total)', 'b.ts': 'pour(water, glass)' }
  // The vote fails. The check raises the second report to a "must", so that one gets a vote of its own.
  let nth = 0
  const complete: Complete = async (_, prompt) => {
    prompts.push(prompt)
    if (++nth === 3) throw new Error('Nobody answers')
    return JSON.stringify(nth === 1 ? found : verdicts(REAL, REAL))
  }
  expect(short(await review(lines, [], { complete }))).toEqual(['Odd must', 'Paid twice check'])
  expect(prompts).toHaveLength(4)
  expect(prompts[3]!.match(/^\d+\. \[.*/gm)).toEqual([expect.stringContaining('1. [data, proposed check] Odd')])
  // The next review asks for the missing vote. After that, the result is final.
  const both = verdicts(REAL, REAL)
  const settled = ['Paid twice must', 'Odd must']
  expect(short(await review(lines, [found, both, both]))).toEqual(settled)
  expect(short(await review(lines, []))).toEqual(settled)
  await expect(review({ 'a.ts': 'charge(order)' }, [found])).rejects.toThrow('Nobody answers')
})

test('reports a committed secret once, even if the model reports its hidden line', async () => {
  const { review } = reviewer('secret')
  const found = { risks: [{ ...PAID, kind: 'security', headline: 'Key in the code', cite: ['pay.ts:1'] }] }
  const lines = { 'pay.ts': `export const pay = () => call('${TOKEN}')` }
  const risks = await review(lines, [found, verdicts(REAL), verdicts(REAL)])
  expect(short(risks)).toEqual(['A key is written in the code must'])
})

test("asks again if an answer doesn't mention risks", async () => {
  const { review } = reviewer('other-answer')
  const answers = [{ findings: [ODD] }, { risks: [ODD] }, verdicts({ verdict: 'real' })]
  expect(short(await review({ 'b.ts': 'pour(water, glass)' }, answers))).toEqual(['Odd check'])
})

test('includes the conversation, the commits and known problems in the prompt', async () => {
  const { review, prompts } = reviewer('prompts')
  const chat = 'Person: Refund them\nAgent: It is safe\nPerson: At once\nplease'
  const context = async () => ({ ...said, chat })
  await review({ 'a.ts': 'charge(order.total)' }, [{ risks: [] }], { context, notAProblem: ['Refunds are instant'] })
  expect(prompts[0]).toContain(`
## What the person asked for
At once
please
Refund them

## What the change says it does (claims, not evidence)
Commits:
- 1234567 Refund at once

The coding agent, latest first:
It is safe

## Already shown to the reviewer
- Refunds are instant

## Diffs, each area marked [H<n>], lines numbered
### a.ts
[H0] @@ -0,0 +1,1 @@
+    1 | charge(order.total)
Return JSON only: {"risks":[{`)
})

test('reviews a large change in parts, and reports each risk once', async () => {
  const names = Array.from({ length: 40 }, (_, nth) => `src/${['pay', 'mail', 'docs'][nth % 3]}/f${nth}.ts`)
  const analysis = changeOf(Object.fromEntries(names.map((path) => [path, `charge(order, '${path}')`])))
  const partOf = (title: string) => ({ title, goal: '', files: names.filter((path) => path.includes(`/${title}/`)) })
  const plan: WalkPlan = { parts: ['docs', 'mail', 'pay'].map(partOf), smallEdits: [], model: 'big', at: 1 }

  const options = {
    repo: 'parts',
    worktree: '',
    change: 'c',
    analysis,
    settings: SETTINGS,
    context: async () => said,
    ...RULES,
  }
  storeLast(options, keyOf.walkPlan('big', ''), plan, names)

  const complete: Complete = async (_, prompt) => {
    if (shapeIn(prompt) === 'verdicts') return JSON.stringify(answerTo(prompt, 'verdicts'))
    const [file] = /src\/\w+\/f\d+\.ts(?=\n\[H0\])/.exec(prompt)!
    return JSON.stringify({ risks: [{ ...PAID, text: `When two pay, ${file} pays`, cite: [`${file}:1`] }] })
  }
  expect(await changeRisks({ ...options, complete, generate: false })).toBeNull()
  const set = await changeRisks({ ...options, complete })
  expect(set?.risks).toMatchObject([
    { tier: 'must', part: 1, file: 'src/mail/f1.ts', also: [{ file: 'src/pay/f0.ts', hunks: [0] }] },
  ])
  expect(await changeRisks({ ...options, generate: false })).toEqual(set)
})
