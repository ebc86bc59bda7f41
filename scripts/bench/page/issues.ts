import type { Analysis } from '../../../common/records/analysis.ts'
import type { PatternFinding } from '../../../common/records/findings.ts'
import type { FileNode, MapNode } from '../../../common/records/map.ts'
import { pageScript } from '../input/in-page.ts'
import type { Row } from '../input/row.ts'

const FILES = Array.from({ length: 500 }, (_, n) => `src/part-${n % 20}/file-${n}.ts`)

const PATTERNS = Array.from({ length: 2000 }, (_, n): PatternFinding => {
  const concern = `Concern ${n % 400}`
  return {
    id: `finding-${n}`,
    concern,
    variant: `way-${n % 3}`,
    verdict: (['violates', 'check', 'new'] as const)[n % 3]!,
    note: `AGENTS.md:${n % 10} says so`,
    rules: [{ file: 'AGENTS.md', line: n % 10, section: '', text: '', stance: 'prefers', concern }],
    locations: [0, 1].map((at) => ({ file: FILES[(n * 7 + at) % 500]!, line: 1 + (n % 90), code: 'fetch(url)' })),
    baseline: [{ label: 'way-9', count: 120, examples: [] }],
    title: `way-${n % 3} instead of way-9`,
  }
})

const NODES = FILES.map((file) => ({ id: `file:${file}`, type: 'file', file }) as FileNode)

/** The parts of the page's modules that are used here. */
interface Issues {
  pageState: { analysis: Analysis; openId: string; analysisOf: string }
  collectIssues(): readonly { key: string }[]
  issueByKey(key: string): unknown
  issueCounts(change: string, summary: null): unknown
  nodeIssues(node: MapNode): unknown
  fileIssues(path: string): unknown
  issuesByLine(path: string): unknown
}

async function pageModules(): Promise<Issues> {
  const modules = `export * from './review/issues/collect.ts'; export { pageState } from './core/state/state.ts'`
  const script = await pageScript(modules)
  return import(`data:text/javascript;base64,${Buffer.from(script).toString('base64')}`)
}

/** Returns the average time for a new analysis, for which nothing is cached. A single run is too short to measure. */
const analyses = (ask: (issues: Issues) => void) => async () => {
  const issues = await pageModules()
  const start = performance.now()
  for (let n = 0; n < 50; n++) {
    const analysis = { patterns: PATTERNS, nodes: NODES, edges: [], files: [] } as Partial<Analysis> as Analysis
    Object.assign(issues.pageState, { analysis, openId: 'a', analysisOf: 'a' })
    ask(issues)
  }
  return (performance.now() - start) / 50
}

/** Makes the same requests for issues as all parts of the page together. */
function askForAll(issues: Issues): void {
  for (const { key } of issues.collectIssues()) issues.issueByKey(key)
  issues.issueCounts('a', null)
  for (const node of NODES) issues.nodeIssues(node)
  for (const file of FILES) issues.fileIssues(file)
  issues.issuesByLine(FILES[0]!)
}

export const issuesShown: Row = {
  name: 'all places where issues show, with 500 files and 2,000 findings',
  measure: analyses(askForAll),
  against: 'collecting them once',
  unavoidable: analyses((issues) => issues.collectIssues()),
}
