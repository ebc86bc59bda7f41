import { changesTable, effectFacts } from '../../common/effect-kinds.ts'
import type { Analysis, AnalysisSummary } from '../../common/records/analysis.ts'
import type { DiffFile } from '../../common/records/diff.ts'
import type { PatternFinding } from '../../common/records/findings.ts'
import type { EffectKind } from '../../common/records/profile.ts'
import { opsOf, type Run } from './reading/run.ts'

export function summaryOf(
  run: Pick<Run, 'files' | 'unread' | 'reviewed'>,
  { entries, viaServices, impacted, patterns }: Pick<Analysis, 'entries' | 'viaServices' | 'impacted' | 'patterns'>,
): AnalysisSummary {
  const ops = opsOf(run)
  const all = [...run.files, ...run.unread]
  const sum = (count: (file: DiffFile) => number) => all.reduce((total, file) => total + count(file), 0)
  const targets = (isMeant: (kind: EffectKind) => boolean) =>
    new Set(ops.filter(({ kind }) => isMeant(kind)).map(({ target }) => target)).size
  const judged = (wanted: PatternFinding['verdict']) => patterns.filter(({ verdict }) => verdict === wanted).length
  return {
    filesChanged: all.length,
    linesAdded: sum(({ added }) => added),
    linesRemoved: sum(({ removed }) => removed),
    entryPoints: entries.length,
    mutations: entries.filter(({ root }) => root === 'Mutation').length,
    writes: ops.filter(({ kind }) => effectFacts(kind).does === 'changes').length,
    tablesWritten: targets(changesTable),
    external: targets((kind) => kind === 'external'),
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
