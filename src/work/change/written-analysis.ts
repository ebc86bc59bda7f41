import type { Analysis, AnalysisSummary } from '../../../common/records/analysis.ts'
import { oncePer } from '../../base/once.ts'
import { type ChangeSigns, signsOf } from './change-names.ts'

/**
 * A review model as it leaves the worker thread: written out, since that is what pages ask for. Handing over the record itself
 * would take longer, and most records are never looked at here.
 */
export interface WrittenAnalysis {
  /** All that doesn't depend on who asks, in UTF-8. */
  text: Uint8Array<ArrayBuffer>
  summary: AnalysisSummary
  /** Names this analysis: versions begin anew with a worktree, and when the engine starts. */
  generatedAt: string
  agentCommand: string | null
  /** What tells its change from others. */
  signs: ChangeSigns
}

export function writeAnalysis({ agentCommand, ...analysis }: Analysis): WrittenAnalysis {
  const text = new TextEncoder().encode(JSON.stringify(analysis))
  const { summary, generatedAt, files } = analysis
  return { text, summary, generatedAt, agentCommand, signs: signsOf(files) }
}

/** The record, which is read from the text when somebody first looks into it. */
export const readAnalysis = oncePer(({ text, agentCommand }: WrittenAnalysis): Analysis => {
  return { ...JSON.parse(new TextDecoder().decode(text)), agentCommand }
})
