import { perChange } from '../../core/per-change.ts'
import { pageState } from '../../core/state.ts'

/** Whom the person chose to write to; empty for whoever comes. */
interface Choice {
  /** With the composer. */
  sendTo: string
  /** In the Agent tab. */
  agentTabTo: string
}

const choices = new Map<string | null, Choice>()

/** The choice for the open change. */
export function choice(): Choice {
  let own = choices.get(pageState.cur)
  if (!own) {
    own = { sendTo: '', agentTabTo: '' }
    choices.set(pageState.cur, own)
  }
  return own
}

/** Which conversations are open, and how far. Comments go by their ids. */
export const threadsState = Object.assign(
  perChange(() => ({
    /** The one that the person writes a reply to. */
    replying: null as string | null,
  })),
  {
    /** Shown whole although they are done. */
    openedThreads: new Set<string>(),
  },
)

/** What is on its way to the engine. */
export const underWay = {
  /** Boxes whose text was sent and not yet answered: it would be sent twice. */
  boxes: new Set<string>(),
  /** The agent that is being sent what waits for it. One at a time. */
  sendingTo: '',
}
