import { groupBy } from '../../../common/group-by.ts'
import type { Analysis, AnalysisSummary } from '../../../common/records/analysis.ts'
import type { PatternFinding } from '../../../common/records/findings.ts'
import type { MapNode } from '../../../common/records/map.ts'
import { changeOpen } from '../../core/changes.ts'
import { perAnalysis, perRecord } from '../../core/per-analysis.ts'
import type { Issue } from '../../core/review-port.ts'
import { exportedPage, marks, pageState } from '../../core/state.ts'
import type { Severity } from '../../kit/icons.ts'
import { entryFile } from '../model/selection.ts'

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

type Place = PatternFinding['locations'][number]

/** A finding with those of its places that are asked for. */
type Found = readonly [finding: PatternFinding, places: readonly Place[]]

/** One issue for all findings about a concern that say the same: the worst first, then those in the most places. */
function issuesOf(found: readonly Found[]): Issue[] {
  const issues = new Map<string, Issue>()
  for (const [finding, places] of found) {
    const sev = SEVERITY_OF_VERDICT[finding.verdict]
    if (!sev || places.length === 0) continue
    const { concern, note, variant, rules = [], baseline } = finding
    const key = `${concern}\n${note}`
    const issue = issues.get(key) ?? {
      key,
      concern,
      note,
      variant,
      sev,
      patterns: [],
      locations: [],
      rules: [],
      baseline: [],
    }
    issues.set(key, issue)
    if (SEVERITY_RANK[sev] < SEVERITY_RANK[issue.sev]) issue.sev = sev
    issue.patterns.push(finding)
    for (const place of places) issue.locations.push(place)
    addMissing(issue.rules, rules, (rule) => `${rule.file}:${rule.line}`)
    addMissing(issue.baseline, baseline, (entry) => entry.label)
  }
  const sorted = [...issues.values()].sort(
    (a, b) => SEVERITY_RANK[a.sev] - SEVERITY_RANK[b.sev] || b.locations.length - a.locations.length,
  )
  for (const { rules, note } of sorted) {
    const isQuoted = (rule: (typeof rules)[number]) => Number(note.includes(`${rule.file}:${rule.line}`))
    rules.sort((a, b) => isQuoted(b) - isQuoted(a))
  }
  return sorted
}

function addMissing<T>(list: T[], more: readonly T[], nameOf: (item: T) => string): void {
  for (const item of more) if (!list.some((known) => nameOf(known) === nameOf(item))) list.push(item)
}

const foundByFile = perAnalysis(({ patterns }: Analysis): ReadonlyMap<string, Found[]> => {
  const files = new Map<string, Found[]>()
  for (const finding of patterns) {
    for (const [file, places] of groupBy(finding.locations, (place) => place.file)) {
      const found = files.get(file)
      if (found) found.push([finding, places])
      else files.set(file, [[finding, places]])
    }
  }
  return files
})

const allIssues = perAnalysis(({ patterns }) => issuesOf(patterns.map((finding) => [finding, finding.locations])))

const issuesByKey = perAnalysis((analysis) => new Map(allIssues(analysis).map((issue) => [issue.key, issue])))

interface FileIssues {
  /** Without those that are only new. */
  issues: Issue[]
  byLine: ReadonlyMap<number, Issue[]>
}

const NONE: FileIssues = { issues: [], byLine: new Map() }

/** An analysis' issues without those whose keys were dismissed. */
const collect = perAnalysis((analysis) =>
  perRecord((dismissed: readonly string[]) => {
    const gone = new Set(dismissed)
    const isKept = (issue: Issue) => !gone.has(issue.key)
    const files = new Map<string, FileIssues>()
    return {
      issues: allIssues(analysis).filter(isKept),
      inFile(path: string): FileIssues {
        const found = foundByFile(analysis).get(path)
        if (!found) return NONE
        let own = files.get(path)
        if (!own) {
          const issues = issuesOf(found).filter((issue) => issue.sev !== 'info' && isKept(issue))
          own = { issues, byLine: byLine(issues) }
          files.set(path, own)
        }
        return own
      },
    }
  }),
)

function byLine(issues: readonly Issue[]): Map<number, Issue[]> {
  const lines = new Map<number, Issue[]>()
  for (const issue of issues) {
    for (const line of new Set(issue.locations.map((place) => place.line))) {
      if (line) lines.set(line, [...(lines.get(line) ?? []), issue])
    }
  }
  return lines
}

const NO_KEYS: readonly string[] = []

function collected() {
  const { A, cur } = pageState
  return A ? collect(A)(marks.dismissed[cur ?? ''] ?? NO_KEYS) : { issues: [], inFile: () => NONE }
}

/** The open change's issues. */
export function collectIssues(includeDismissed = false): readonly Issue[] {
  return includeDismissed && pageState.A ? allIssues(pageState.A) : collected().issues
}

/** A file's issues with their places in it, without those that are only new. */
export function fileIssues(path: string): readonly Issue[] {
  return collected().inFile(path).issues
}

/** Those by the line that each has a place on. */
export function issuesByLine(path: string): ReadonlyMap<number, readonly Issue[]> {
  return collected().inFile(path).byLine
}

/** Those that a box of the map stands for. */
export function nodeIssues(node: MapNode): readonly Issue[] {
  return node.type === 'sink' ? [] : fileIssues(entryFile(node)?.file ?? node.file)
}

/** Dismissed ones have their key, too. */
export function issueByKey(key: string): Issue | undefined {
  return pageState.A ? issuesByKey(pageState.A).get(key) : undefined
}

/** How many issues a change has that break a rule, and that drift from the repository. */
export function issueCounts(change: string, summary: AnalysisSummary | null): { bad: number; warn: number } {
  if (change === pageState.cur && changeOpen() && !exportedPage) {
    const count = (sev: Severity) => collectIssues().filter((issue) => issue.sev === sev).length
    return { bad: count('bad'), warn: count('warn') }
  }
  // Without its findings nobody knows which were dismissed: the worst, as people begin with these.
  const { violations = 0, toCheck = 0 } = summary ?? {}
  const dismissed = marks.dismissed[change]?.length ?? 0
  const bad = violations - Math.min(violations, dismissed)
  return { bad, warn: Math.max(0, toCheck - (dismissed - (violations - bad))) }
}
