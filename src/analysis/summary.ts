import type { Analysis, AnalysisSummary } from '../../common/records/analysis.ts'
import { opsOf, type Run } from './reading/run.ts'

const LASTING = new Set(['write', 'schema', 'file', 'cache', 'event'])

/** The counts of a change. */
export function summaryOf(
  run: Pick<Run, 'files' | 'reviewed'>,
  { entries, viaServices, impacted, patterns }: Pick<Analysis, 'entries' | 'viaServices' | 'impacted' | 'patterns'>,
): AnalysisSummary {
  const ops = opsOf(run)
  const sum = (count: (file: Run['files'][number]) => number) =>
    run.files.reduce((total, file) => total + count(file), 0)
  const targets = (...kinds: string[]) =>
    new Set(ops.filter(({ kind }) => kinds.includes(kind)).map(({ target }) => target)).size
  const judged = (wanted: string) => patterns.filter(({ verdict }) => verdict === wanted).length
  return {
    filesChanged: run.files.length,
    linesAdded: sum(({ added }) => added),
    linesRemoved: sum(({ removed }) => removed),
    entryPoints: entries.length,
    mutations: entries.filter(({ root }) => root === 'Mutation').length,
    writes: ops.filter(({ kind }) => LASTING.has(kind)).length,
    tablesWritten: targets('write', 'schema'),
    external: targets('external'),
    newPatterns: judged('new'),
    violations: judged('violates'),
    toCheck: judged('check'),
    rarePatterns: judged('rare'),
    viaServices: viaServices.length,
    indirectWrites: viaServices.flatMap((service) => service.ops).filter(({ kind }) => kind === 'write').length,
    impacted: impacted.length,
    tests: run.files.filter(({ layer }) => layer === 'test').length,
  }
}
