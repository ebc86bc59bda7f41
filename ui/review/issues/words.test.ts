import { expect, test } from 'vitest'
import type { PatternFinding } from '../../../common/records/findings.ts'
import type { Issue } from './issue.ts'
import { firstRulePlace, fixPrompt, issueTitle, repoUsuallyText } from './words.ts'

type Rule = NonNullable<PatternFinding['rules']>[number]

const rule = (more: Partial<Rule>) => ({ file: 'docs/AGENTS.md', line: 5, stance: 'prefers', ...more }) as Rule
const usual = { label: 'axios', count: 1204, examples: [] }

function issue(more: Partial<Issue> = {}): Issue {
  const place = (file: string, line: number) => ({ file, line, code: '' })
  const locations = [
    place('src/b.ts', 2),
    place('src/a.ts', 3),
    place('src/a.ts', 9),
    place('src/c.ts', 1),
    place('src/b.ts', 8),
  ]
  return {
    key: '',
    concern: 'HTTP calls',
    note: '',
    variant: 'fetch',
    sev: 'warn',
    patterns: [],
    locations,
    rules: [],
    baseline: [{ label: 'got', count: 2, examples: [] }, { label: 'fetch', count: 500, examples: [] }, usual],
    ...more,
  }
}

test.each<[string, Partial<Issue>]>([
  ['fetch instead of axios', { patterns: [{ title: 'fetch instead of axios' } as PatternFinding] }],
  ['Uses fetch · AGENTS.md forbids fetch', { rules: [rule({ stance: 'forbids' })] }],
  ['Uses fetch · AGENTS.md sometimes allows got', { rules: [rule({ stance: 'conditional', variant: 'got' })] }],
  ['Uses fetch · AGENTS.md prefers axios', { rules: [rule({})] }],
  ['Uses fetch · AGENTS.md prefers http calls', { rules: [rule({})], baseline: [] }],
  ['Uses fetch · repo usually axios', {}],
  ['Uses fetch · http calls', { baseline: [] }],
])('names an issue "%s"', (title, more) => {
  expect(issueTitle(issue(more))).toBe(title)
})

test('tells the agent what to follow, and lists the places in the open file first', () => {
  const title = 'Uses fetch · repo usually axios'
  const places = 'a.ts:3, :9, b.ts:2, c.ts:1'
  expect(fixPrompt(issue(), 'src/a.ts')).toBe(`${title}. The repo usually uses axios. Places: ${places}.`)
  const ruled = issue({ rules: [rule({ stance: 'forbids' })], patterns: [{ title: 'fetch' } as PatternFinding] })
  expect(fixPrompt(ruled)).toBe(
    'fetch. Follow AGENTS.md:5: use axios instead of fetch. Places: b.ts:2, a.ts:3, a.ts:9, c.ts:1.',
  )
  const asking = issue({ rules: [rule({ stance: 'forbids', variant: 'got' })] })
  expect(fixPrompt(asking)).toContain('Follow AGENTS.md:5: use got instead of fetch.')
  expect([repoUsuallyText(ruled), firstRulePlace(ruled)]).toEqual(['repo usually axios ×1,204', 'docs/AGENTS.md:5'])

  const long = fixPrompt(issue({ patterns: [{ title: '🧾'.repeat(300) } as PatternFinding] }))
  expect(long).toBe(`${'🧾'.repeat(199)}…`)
})
