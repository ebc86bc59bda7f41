import type { AgentSession } from '../../common/records/agents.ts'
import type { BridgeHost } from './bridge-host.ts'
import type { Delivery } from './delivery.ts'

/** Brings what agents show, ask and remark in their own transcripts onto the worktrees' comments. */
export interface TranscriptImports {
  /** What the agent showed since the last import. */
  importShown(worktree: string, sessionId: string, agent: AgentSession): void
  importQuestions(): void
  importNarration(): void
}

export function createTranscriptImports(_host: BridgeHost, _delivery: Delivery): TranscriptImports {
  return { importShown() {}, importQuestions() {}, importNarration() {} }
}
