import type { Comment } from '../../common/records/comments.ts'
import { hasUnseenAnswer } from '../comments/comment-rules.ts'
import type { WorktreeSession } from '../work/change/worktree-session.ts'
import { type AgentEvents, createAgentEvents, type StepListeners } from './agent-events.ts'
import { type AskingAgents, createAskingAgents } from './asking-agents.ts'
import { createAgentActivity } from './delivery/activity.ts'
import { type AutoSend, createAutoSend } from './delivery/auto-send.ts'
import { createClaims } from './delivery/claims.ts'
import { createHeldSends, type HeldSends } from './delivery/held-sends.ts'
import { createNewConversations, type NewConversations } from './delivery/new-conversation.ts'
import { runOwnCommand } from './delivery/own-command.ts'
import { createRecipients, type Recipients } from './delivery/recipients.ts'
import { createRecovery } from './delivery/recovery.ts'
import { createWake, type Wake } from './delivery/wake.ts'
import type { AgentsHost } from './runs/agents-host.ts'
import { createWorktreeRuns, type WorktreeRuns } from './runs/worktree-runs.ts'
import { createTranscriptImports, type TranscriptImports } from './transcript-imports.ts'

/** Delivers comments to agents, and imports what they say and show. */
export interface AgentBridge
  extends AgentEvents,
    AskingAgents,
    AutoSend,
    NewConversations,
    TranscriptImports,
    Pick<HeldSends, 'isSendHeld' | 'sendFailure' | 'releaseSends'>,
    Pick<Recipients, 'bestRecipient' | 'readdressGone' | 'isListed'>,
    Pick<WorktreeRuns, 'interrupt' | 'isBusy'> {
  wake: Wake
  /** Runs the user's own agent command on the open comments. The worktree must not be busy. */
  runOwnCommand(change: WorktreeSession, command: string): void
  /** Returns the comments, with `unseen` set on those with a new answer. */
  withUnseen(comments: readonly Comment[]): Comment[]
}

export interface BridgeOptions extends StepListeners {
  /** Only later answers count as new (ISO 8601). */
  answersSince: string
  /** How long Codex may take to start on a queued message. */
  pickupMs?: number
}

export function createAgentBridge(host: AgentsHost, options: BridgeOptions): AgentBridge {
  const { answersSince, pickupMs, stepEnded, noteWorkDir } = options
  const runs = createWorktreeRuns(host)
  const claims = createClaims(host, runs)
  const recipients = createRecipients(host)
  const held = createHeldSends()
  const activity = createAgentActivity(host)
  const wake = createWake({ host, runs, claims, recipients, activity, held, pickupMs })
  const recovery = createRecovery({ host, runs, claims, activity })
  const autoSend = createAutoSend({ host, runs, claims, recipients, held, activity, recovery, wake })
  const imports = createTranscriptImports(host, recipients)
  const { importShown } = imports
  return {
    ...autoSend,
    ...createAskingAgents(host),
    ...imports,
    ...createNewConversations({ host, runs, claims, sendSoon: autoSend.sendSoon }),
    ...createAgentEvents({ host, runs, claims, recipients, importShown, stepEnded, noteWorkDir }),
    wake,
    runOwnCommand: (change, command) => runOwnCommand(runs, change, command),
    bestRecipient: recipients.bestRecipient,
    readdressGone: recipients.readdressGone,
    isListed: recipients.isListed,
    interrupt: runs.interrupt,
    isBusy: runs.isBusy,
    isSendHeld: held.isSendHeld,
    sendFailure: held.sendFailure,
    releaseSends: held.releaseSends,
    withUnseen: (comments) =>
      comments.map((comment) => (hasUnseenAnswer(comment, answersSince) ? { ...comment, unseen: true } : comment)),
  }
}
