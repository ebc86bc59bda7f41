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
  const text = joined([
    asJson(analysis).subarray(0, -1),
    encoder.encode(`,"impacted":[${impacted.map(impactAsJson).join()}],"files":[`),
    ...files.flatMap((file, at) => [...(at > 0 ? [COMMA] : []), ...fileAsJson(file)]),
    encoder.encode(']}'),
  ])
  return { text, summary, generatedAt, agentCommand, signs: signsOf(files) }
}

const encoder = new TextEncoder()
const COMMA = encoder.encode(',')
const BRACE = encoder.encode('}')
const asJson = (value: unknown): Uint8Array => encoder.encode(JSON.stringify(value))

// Hunks and impacted files are most of an analysis, and an edit changes few of them.

const impactAsJson = oncePer((impacted: ImpactedFile) => JSON.stringify(impacted))

const hunksAsJson = oncePer((hunks: readonly DiffHunk[]) => asJson(hunks))

const fileAsJson = ({ hunks, ...file }: AnalysisFile): Uint8Array[] => [
  encoder.encode(`${JSON.stringify(file).slice(0, -1)},"hunks":`),
  hunksAsJson(hunks),
  BRACE,
]

function joined(parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const all = new Uint8Array(parts.reduce((sum, { length }) => sum + length, 0))
  let at = 0
  for (const part of parts) {
    all.set(part, at)
    at += part.length
  }
  return all
}

/** Parses the analysis when it is first needed. */
export const readAnalysis = oncePer(({ text, agentCommand }: WrittenAnalysis): Analysis => {
  return { ...JSON.parse(new TextDecoder().decode(text)), agentCommand }
})
