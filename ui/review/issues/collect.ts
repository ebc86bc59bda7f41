import { oncePer } from '../../../common/once.ts'
import type { Analysis, AnalysisSummary } from '../../../common/records/analysis.ts'
import type { PatternFinding } from '../../../common/records/findings.ts'
import type { MapNode } from '../../../common/records/map.ts'
import { changeOpen } from '../../core/change/changes.ts'
import { perAnalysis } from '../../core/state/per-analysis.ts'
import { exportedPage, marks, pageState } from '../../core/state/state.ts'
import type { Severity } from '../../kit/pieces/icons.ts'
import { entryFile } from '../model/selection.ts'
import type { Issue } from './issue.ts'

/** Code that follows the repository isn't an issue. */
const SEVERITY_OF_VERDICT: Record<PatternFinding['verdict'], Severity | undefined> = {
  violates: 'bad',
  check: 'warn',
  new: 'info',
  rare: 'info',
  first: 'info',
  follows: undefined,
}
const SEVERITY_RANK: Record<Severity, number> = { bad: 0, warn: 1, info: 2 }

/** Combines findings with the same concern and note into issues: the worst first, then those with the most places. */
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

/** The issues with a place in a file, by its path. Leaves out severity `info`. */
const issuesByFile = perAnalysis((analysis): ReadonlyMap<string, readonly Issue[]> => {
  const files = new Map<string, Issue[]>()
  for (const issue of allIssues(analysis)) {
    if (issue.sev === 'info') continue
    for (const { file } of issue.locations) {
      const known = files.get(file)
      if (!known) files.set(file, [issue])
      // If the issue is already listed, it is the last one.
      else if (known.at(-1) !== issue) known.push(issue)
    }
  }
  return files
})

const NONE: readonly Issue[] = []

/** The issues of an analysis, without those with a dismissed key. */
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

/** Returns the open change's issues, the worst first. */
export function collectIssues(includeDismissed = false): readonly Issue[] {
  return includeDismissed && pageState.analysis ? allIssues(pageState.analysis) : collected().issues
}

/** Returns the issues with a place in a file, except for severity `info`. */
export function fileIssues(path: string): readonly Issue[] {
  return collected().inFile(path)
}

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

export function nodeIssues(node: MapNode): readonly Issue[] {
  return node.type === 'sink' ? [] : fileIssues(entryFile(node)?.file ?? node.file)
}

/** Also finds dismissed issues. */
export function issueByKey(key: string): Issue | undefined {
  return pageState.analysis ? issuesByKey(pageState.analysis).get(key) : undefined
}

/**
 * Counts the issues of a change that break a rule (`bad`), and that deviate from the rest of the repository (`warn`).
 */
export function issueCounts(changeId: string, summary: AnalysisSummary | null): { bad: number; warn: number } {
  if (changeId === pageState.openId && changeOpen() && !exportedPage) {
    const count = (sev: Severity) => collectIssues().filter((issue) => issue.sev === sev).length
    return { bad: count('bad'), warn: count('warn') }
  }
  // The findings of other changes aren't loaded, so it is unknown which issues were dismissed. Assume the worst ones,
  // since users start with these.
  const { violations = 0, toCheck = 0 } = summary ?? {}
  const dismissed = marks.dismissed[changeId]?.length ?? 0
  const bad = violations - Math.min(violations, dismissed)
  return { bad, warn: Math.max(0, toCheck - (dismissed - (violations - bad))) }
}
