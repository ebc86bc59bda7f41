import { oncePer } from '../../../common/once.ts'
import type { Analysis, AnalysisFile, AnalysisSummary } from '../../../common/records/analysis.ts'
import type { DiffHunk } from '../../../common/records/diff.ts'
import type { ImpactedFile } from '../../../common/records/findings.ts'
import { type ChangeSigns, signsOf } from './change-names.ts'

/**
 * An analysis from the worker thread. It stays serialized: pages need JSON, a text is faster to send between threads,
 * and the engine rarely reads the analysis.
 */
export interface WrittenAnalysis {
  /** The analysis as JSON in UTF-8, without `agentCommand`, which depends on who requests it. */
  text: Uint8Array<ArrayBuffer>
  summary: AnalysisSummary
  /** Identifies this analysis. `version` can't, because it starts again with the engine. */
  generatedAt: string
  agentCommand: string | null
  /** Distinguish its change from others in the same worktree. */
  signs: ChangeSigns
}

export function writeAnalysis({ agentCommand, files, impacted, ...analysis }: Analysis): WrittenAnalysis {
  const { summary, generatedAt } = analysis
  const text = encoded([
    JSON.stringify(analysis).slice(0, -1),
    `,"impacted":[${impacted.map(impactAsJson).join()}],"files":[`,
    ...files.flatMap((file, at) => [...(at > 0 ? [','] : []), ...fileAsJson(file)]),
    ']}',
  ])
  return { text, summary, generatedAt, agentCommand, signs: signsOf(files) }
}

// Hunks and impacted files are most of an analysis, and an edit changes few of them.

const impactAsJson = oncePer((impacted: ImpactedFile) => JSON.stringify(impacted))

const hunksAsJson = oncePer((hunks: readonly DiffHunk[]) => JSON.stringify(hunks))

const fileAsJson = ({ hunks, ...file }: AnalysisFile): string[] => [
  `${JSON.stringify(file).slice(0, -1)},"hunks":`,
  hunksAsJson(hunks),
  '}',
]

/** Encodes each part on its own: joined, a single special character would double the memory of all. */
function encoded(parts: readonly string[]): Uint8Array<ArrayBuffer> {
  const all = Buffer.from(new ArrayBuffer(parts.reduce((sum, part) => sum + Buffer.byteLength(part), 0)))
  let at = 0
  for (const part of parts) at += all.write(part, at)
  return all
}

/** Parses the analysis when it is first needed. */
export const readAnalysis = oncePer(({ text, agentCommand }: WrittenAnalysis): Analysis => {
  return { ...JSON.parse(new TextDecoder().decode(text)), agentCommand }
})
