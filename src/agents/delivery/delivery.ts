import { toPrompt } from '../../comments/agent-texts.ts'
import { readComments } from '../../comments/comment-file.ts'
import type { WorktreeSession } from '../../work/session/worktree-session.ts'
import { RunLog } from '../runs/agent-run.ts'
import type { RunnableKind } from '../runs/delivery-state.ts'
import { type Bridge, holding, runIn } from '../runs/worktree-run.ts'
import { noteChanges } from './answer-changes.ts'
import { retryGivingBack, type Sent } from './hand-over.ts'
import { createStartNew } from './new-conversation.ts'
import { createWake, type Wake } from './sends.ts'
import { createTargets, type Targets } from './targets.ts'

/** Carries waiting comments to agents that are not at work, without waiting for their next hook. */
export interface Delivery extends Targets {
  wake: Wake
  /** Hands what waits to a new conversation, in the same way. */
  startNew(session: WorktreeSession, kind: RunnableKind): Promise<Sent>
  /** Runs the person's own agent command on the worktree's open comments. Nothing else may run there. */
  dispatch(session: WorktreeSession, command: string): void
  /** Interrupts the worktree's run, by session id, for an urgent comment. */
  hurry(id: string): void
  /** Tries again to note what couldn't be noted while the disk was full. */
  retry(): void
  /** Records what the agents' latest answers changed. */
  noteChanges: typeof noteChanges
}

interface DeliveryNeeds extends Bridge {
  /** Sends what waits by then, a moment from now. */
  sendSoon(): void
  /** How long Codex has to start on a queued message. */
  pickupMs?: number
}

export function createDelivery({ host, state, sendSoon, pickupMs }: DeliveryNeeds): Delivery {
  const bridge = { host, state }
  const targets = createTargets(bridge)
  return {
    ...targets,
    wake: createWake({ host, state, targets, pickupMs }),
    startNew: createStartNew({ host, state, sendSoon }),
    dispatch(session, command) {
      const log = new RunLog(`$ ${command}\n`)
      const prompt = () => toPrompt(readComments(session.path))
      void holding(bridge, session, log, prompt, async (input) => {
        const { code } = await runIn(bridge, session, log, { program: 'sh', args: ['-c', command], input })
        return { state: code === 0 ? 'done' : 'failed', code }
      })
    },
    hurry(id) {
      if (!state.interrupted.has(id) && state.runs.get(id)?.interrupt()) state.interrupted.add(id)
    },
    noteChanges,
    retry: () => retryGivingBack(bridge),
  }
}
