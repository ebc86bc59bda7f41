import { beforeEach, expect, test } from 'vitest'
import type { PatternFinding } from '../../../common/records/findings.ts'
import { sampleChange } from '../../../test/support/page/sample-change.ts'
import { marks, pageState } from '../../core/state/state.ts'
import { collectIssues, fileIssues, issueByKey, issueCounts, issuesByLine, nodeIssues } from './collect.ts'

const CARDS = 'src/services/GiftCardService.ts'
const HANDLER = 'src/handlers/redeemGiftCard.ts'

const rule = (file: string, line: number) => ({ file, line }) as NonNullable<PatternFinding['rules']>[number]

/** Places have the form "file:line". */
function finding(concern: string, places: string[], more: Partial<PatternFinding> = {}): PatternFinding {
  const locations = places.map((place) => {
    const [file, line] = place.split(':')
    return { file: file!, line: Number(line), code: '' }
  })
  return { id: '', concern, variant: '', verdict: 'check', note: '', locations, baseline: [], title: '', ...more }
}

function show(...patterns: PatternFinding[]): void {
  Object.assign(pageState, { openId: 'a', analysisOf: 'a', analysis: { ...sampleChange(), patterns } })
}

beforeEach(() => {
  marks.dismissed = {}
})

test('combines findings with the same note into one issue with the worst severity', () => {
  const note = 'AGENTS.md:5 says so'
  show(
    finding('Logs', [`${CARDS}:1`, `${CARDS}:2`, `${HANDLER}:3`]),
    finding('HTTP', [`${CARDS}:7`], { note, rules: [rule('docs.md', 1)] }),
    finding('Names', [`${CARDS}:9`], { verdict: 'follows' }),
    finding('HTTP', [`${HANDLER}:1`], {
      note,
      verdict: 'violates',
      rules: [rule('AGENTS.md', 5), rule('docs.md', 1)],
    }),
    finding('Folders', [`${CARDS}:1`, `${CARDS}:4`], { verdict: 'new' }),
    finding('Dates', [`${CARDS}:1`]),
  )
  expect(collectIssues().map(({ concern, sev }) => `${concern} ${sev}`)).toEqual([
    'HTTP bad',
    'Logs warn',
    'Dates warn',
    'Folders info',
  ])
  const [http] = collectIssues()
  expect(http!.locations.map(({ file, line }) => `${file}:${line}`)).toEqual([`${CARDS}:7`, `${HANDLER}:1`])
  expect(http!.rules.map(({ file }) => file)).toEqual(['AGENTS.md', 'docs.md'])

  // Severity `info` isn't shown at the lines.
  expect(fileIssues(CARDS).map(({ concern, sev }) => `${concern} ${sev}`)).toEqual([
    'HTTP bad',
    'Logs warn',
    'Dates warn',
  ])
  expect([...issuesByLine(CARDS)].map(([line, issues]) => `${line} ${issues.map((issue) => issue.concern)}`)).toEqual([
    '7 HTTP',
    '1 Logs,Dates',
    '2 Logs',
  ])
  const entry = pageState.analysis!.nodes.find((node) => node.type === 'entry')!
  expect(nodeIssues(entry)).toEqual(fileIssues(HANDLER))
})

test('hides dismissed issues everywhere, but still finds them by key', () => {
  show(finding('HTTP', [`${CARDS}:7`], { verdict: 'violates' }), finding('Logs', [`${CARDS}:7`]))
  const { key } = collectIssues()[0]!
  marks.dismissed = { a: [key], b: [] }
  const left = [collectIssues(), fileIssues(CARDS), issuesByLine(CARDS).get(7)!]
  expect(left.map((issues) => issues.map(({ concern }) => concern))).toEqual([['Logs'], ['Logs'], ['Logs']])
  expect(issueCounts('a', null)).toEqual({ bad: 0, warn: 1 })
  expect([collectIssues(true).length, issueByKey(key)!.concern]).toEqual([2, 'HTTP'])
})

test.each([
  [0, { bad: 2, warn: 3 }],
  [1, { bad: 1, warn: 3 }],
  [3, { bad: 0, warn: 2 }],
  [9, { bad: 0, warn: 0 }],
])('estimates the issues of another change with %i dismissed ones', (dismissed, counts) => {
  marks.dismissed = { other: Array.from({ length: dismissed }, String) }
  expect(issueCounts('other', { ...sampleChange().summary, violations: 2, toCheck: 3 })).toEqual(counts)
})
