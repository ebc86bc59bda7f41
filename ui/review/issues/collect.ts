import type { Analysis, AnalysisSummary } from '../../../common/records/analysis.ts'
import type { PatternFinding } from '../../../common/records/findings.ts'
import type { MapNode } from '../../../common/records/map.ts'
import { changeOpen } from '../../core/change/changes.ts'
import { oncePer, perAnalysis } from '../../core/state/per-analysis.ts'
import { exportedPage, marks, pageState } from '../../core/state/state.ts'
import type { Severity } from '../../kit/pieces/icons.ts'
import { entryFile } from '../model/selection.ts'
import type { Issue } from './issue.ts'

/** What follows the repository is no issue. */
const SEVERITY_OF_VERDICT: Record<PatternFinding['verdict'], Severity | undefined> = {
  violates: 'bad',
  check: 'warn',
  new: 'info',
  rare: 'info',
  first: 'info',
  follows: undefined,
}
const SEVERITY_RANK: Record<Severity, number> = { bad: 0, warn: 1, info: 2 }

/** One issue for all findings about a concern that say the same: the worst first, then those in the most places. */
const allIssues = perAnalysis(({ patterns }: Analysis): readonly Issue[] => {
  const issues = new Map<string, Issue>()
  for (const finding of patterns) {
    const { concern, note, variant, verdict, locations, rules = [], baseline } = finding
    const sev = SEVERITY_OF_VERDICT[verdict]
    if (!sev || locations.length === 0) continue
    const key = `${concern}\n${note}`
    const issue = issues.get(key)
    if (!issue) {
      const lists = { patterns: [finding], locations: [...locations], rules: [...rules], baseline: [...baseline] }
      issues.set(key, { key, concern, note, variant, sev, ...lists })
      continue
    }
    if (SEVERITY_RANK[sev] < SEVERITY_RANK[issue.sev]) issue.sev = sev
    issue.patterns.push(finding)
    for (const place of locations) issue.locations.push(place)
    addMissing(issue.rules, rules, (a, b) => a.file === b.file && a.line === b.line)
    addMissing(issue.baseline, baseline, (a, b) => a.label === b.label)
  }
  for (const { rules, note } of issues.values()) {
    const isQuoted = (rule: (typeof rules)[number]) => Number(note.includes(`${rule.file}:${rule.line}`))
    if (rules.length > 1) rules.sort((a, b) => isQuoted(b) - isQuoted(a))
  }
  return [...issues.values()].sort(
    (a, b) => SEVERITY_RANK[a.sev] - SEVERITY_RANK[b.sev] || b.locations.length - a.locations.length,
  )
})

function addMissing<T>(list: T[], more: readonly T[], isSame: (a: T, b: T) => boolean): void {
  for (const item of more) if (!list.some((known) => isSame(known, item))) list.push(item)
}

const issuesByKey = perAnalysis((analysis) => new Map(allIssues(analysis).map((issue) => [issue.key, issue])))

/** Those that aren't only new, by the files that they have places in. */
const issuesByFile = perAnalysis((analysis): ReadonlyMap<string, readonly Issue[]> => {
  const files = new Map<string, Issue[]>()
  for (const issue of allIssues(analysis)) {
    if (issue.sev === 'info') continue
    for (const { file } of issue.locations) {
      const known = files.get(file)
      if (!known) files.set(file, [issue])
      // An issue's places come one after the other.
      else if (known.at(-1) !== issue) known.push(issue)
    }
  }
  return files
})

const NONE: readonly Issue[] = []

/** An analysis' issues without those whose keys were dismissed. */
const collect = perAnalysis((analysis) =>
  oncePer((dismissed: readonly string[]) => {
    const gone = new Set(dismissed)
    const isKept = (issue: Issue) => !gone.has(issue.key)
    const files = new Map<string, readonly Issue[]>()
    return {
      issues: allIssues(analysis).filter(isKept),
      inFile(path: string): readonly Issue[] {
        const kept = files.get(path) ?? issuesByFile(analysis).get(path)?.filter(isKept) ?? NONE
        files.set(path, kept)
        return kept
      },
    }
  }),
)

const NO_KEYS: readonly string[] = []

function collected() {
  const { analysis, openId } = pageState
  return analysis ? collect(analysis)(marks.dismissed[openId ?? ''] ?? NO_KEYS) : { issues: NONE, inFile: () => NONE }
}

/** The open change's issues. */
export function collectIssues(includeDismissed = false): readonly Issue[] {
  return includeDismissed && pageState.analysis ? allIssues(pageState.analysis) : collected().issues
}

/** The issues that have a place in a file, without those that are only new. */
export function fileIssues(path: string): readonly Issue[] {
  return collected().inFile(path)
}

/** Those by the line that each has a place on. */
export function issuesByLine(path: string): ReadonlyMap<number, readonly Issue[]> {
  const lines = new Map<number, Issue[]>()
  for (const issue of fileIssues(path)) {
    for (const { file, line } of issue.locations) {
      if (file !== path) continue
      const there = lines.get(line)
      if (!there) lines.set(line, [issue])
      else if (there.at(-1) !== issue) there.push(issue)
    }
  }
  return lines
}

/** Those that a box of the map stands for. */
export function nodeIssues(node: MapNode): readonly Issue[] {
  return node.type === 'sink' ? [] : fileIssues(entryFile(node)?.file ?? node.file)
}

/** Dismissed ones have their key, too. */
export function issueByKey(key: string): Issue | undefined {
  return pageState.analysis ? issuesByKey(pageState.analysis).get(key) : undefined
}

/** How many issues a change has that break a rule, and that drift from the repository. */
export function issueCounts(changeId: string, summary: AnalysisSummary | null): { bad: number; warn: number } {
  if (changeId === pageState.openId && changeOpen() && !exportedPage) {
    const count = (sev: Severity) => collectIssues().filter((issue) => issue.sev === sev).length
    return { bad: count('bad'), warn: count('warn') }
  }
  // Which issues were dismissed is unknown until the findings are loaded. People begin with the worst, so these are taken off
  // first.
  const { violations = 0, toCheck = 0 } = summary ?? {}
  const dismissed = marks.dismissed[changeId]?.length ?? 0
  const bad = violations - Math.min(violations, dismissed)
  return { bad, warn: Math.max(0, toCheck - (dismissed - (violations - bad))) }
}
