import type { Comment } from '../../common/records/comments.ts'
import { unseen } from '../comments/comment-rules.ts'
import type { WorktreeSession } from '../work/session/worktree-session.ts'
import { type AgentEvents, createAgentEvents, type StepListeners } from './agent-events.ts'
import { type AutoSend, createAutoSend } from './delivery/auto-send.ts'
import { createClaims } from './delivery/claims.ts'
import { dispatch } from './delivery/dispatch.ts'
import { createHeldSends, type HeldSends } from './delivery/held-sends.ts'
import { createInHand } from './delivery/in-hand.ts'
import { createNewConversations, type NewConversations } from './delivery/new-conversation.ts'
import { createWake, type Wake } from './delivery/sends.ts'
import { createTargets, type Targets } from './delivery/targets.ts'
import { createTurns } from './delivery/turns.ts'
import type { AgentsHost } from './runs/agents-host.ts'
import { createWorktreeRuns, type WorktreeRuns } from './runs/worktree-runs.ts'
import { createTranscriptImports, type TranscriptImports } from './transcript-imports.ts'

/** The engine's part that carries comments to agents, and what they say and show back. */
export interface AgentBridge
  extends AgentEvents,
    AutoSend,
    NewConversations,
    TranscriptImports,
    Pick<HeldSends, 'isSendHeld' | 'releaseSends'>,
    Pick<Targets, 'bestTarget' | 'readdressGone' | 'shown'>,
    Pick<WorktreeRuns, 'hurry' | 'isOccupied'> {
  wake: Wake
  /** Runs the person's own agent command on the worktree's open comments. Nothing else may run there. */
  dispatch(session: WorktreeSession, command: string): void
  /** The same comments, those with an answer that is new to the reviewer marked as `unseen`. */
  withUnseen(comments: readonly Comment[]): Comment[]
}

export interface BridgeOptions extends StepListeners {
  /** From when on agents' answers count as new, in ISO 8601. */
  answersSince: string
  /** How long Codex has to start on a queued message. */
  pickupMs?: number
}

/** Puts the part together. Each piece keeps what it knows to itself, in memory alone: a new engine starts afresh. */
export function createAgentBridge(host: AgentsHost, options: BridgeOptions): AgentBridge {
  const { answersSince, pickupMs, stepEnded, noteWorkDir } = options
  const runs = createWorktreeRuns(host)
  const claims = createClaims(host, runs)
  const targets = createTargets(host)
  const held = createHeldSends()
  const turns = createTurns(host)
  const wake = createWake({ host, runs, claims, targets, turns, held, pickupMs })
  const inHand = createInHand({ host, runs, claims, turns })
  const autoSend = createAutoSend({ host, runs, claims, targets, held, turns, inHand, wake })
  const imports = createTranscriptImports(host, targets)
  const { importShown } = imports
  return {
    ...autoSend,
    ...imports,
    ...createNewConversations({ host, runs, claims, sendSoon: autoSend.sendSoon }),
    ...createAgentEvents({ host, runs, claims, targets, importShown, stepEnded, noteWorkDir }),
    wake,
    dispatch: (session, command) => dispatch(runs, session, command),
    bestTarget: targets.bestTarget,
    readdressGone: targets.readdressGone,
    shown: targets.shown,
    hurry: runs.hurry,
    isOccupied: runs.isOccupied,
    isSendHeld: held.isSendHeld,
    releaseSends: held.releaseSends,
    withUnseen: (comments) =>
      comments.map((comment) => (unseen(comment, answersSince) ? { ...comment, unseen: true } : comment)),
  }
}
