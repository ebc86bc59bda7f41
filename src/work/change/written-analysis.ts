import { oncePer } from '../../../common/once.ts'
import type { Analysis, AnalysisSummary } from '../../../common/records/analysis.ts'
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

export function writeAnalysis({ agentCommand, ...analysis }: Analysis): WrittenAnalysis {
  const text = new TextEncoder().encode(JSON.stringify(analysis))
  const { summary, generatedAt, files } = analysis
  return { text, summary, generatedAt, agentCommand, signs: signsOf(files) }
}

/** Parses the analysis when it is first needed. */
export const readAnalysis = oncePer(({ text, agentCommand }: WrittenAnalysis): Analysis => {
  return { ...JSON.parse(new TextDecoder().decode(text)), agentCommand }
})
