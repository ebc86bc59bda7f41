import { engineUrl } from '../../../../common/engine-api.ts'
import { readAiText } from '../../../core/engine/ai-texts.ts'
import { joinWishes } from '../../../core/engine/one-at-a-time.ts'
import { getJson } from '../../../core/engine/requests.ts'
import { redrawPane } from '../../../core/state/redraw.ts'
import { pageState } from '../../../core/state/state.ts'
import {
  hasWalkPlan,
  type KeptPlan,
  keepWalk,
  type Tour,
  walkKey,
  walkPlanCache,
  walkthroughCache,
} from '../../../core/walk-model.ts'
import { byId } from '../../../kit/markup/elements.ts'
import { walkState } from './state.ts'

const ASK_AGAIN_MS = 1200

interface Wishes {
  /** Writes a text if there is none. */
  go?: boolean
  /** Writes a text in any case. */
  force?: boolean
}

interface Loop {
  wishes: Wishes
  done: Promise<void>
}

/** Running loops, by the name of the text. */
const loops = new Map<string, Loop>()

/**
 * Repeats `ask` until it returns false, which means that the text is no longer being written. Each text has a single
 * loop, because the engine reports a failure only once. The wishes of later callers are sent with the next request.
 */
function follow(name: string, wishes: Wishes, ask: (wishes: Wishes) => Promise<boolean>): Promise<void> {
  const running = loops.get(name)
  if (running) {
    ;[running.wishes] = joinWishes([running.wishes], [wishes])
    return running.done
  }
  const run = async () => {
    try {
      for (;;) {
        const { wishes } = loop
        loop.wishes = {}
        const isWritten = !(await ask(wishes))
        if (Object.keys(loop.wishes).length > 0) continue
        if (isWritten) return
        await new Promise((resolve) => setTimeout(resolve, ASK_AGAIN_MS))
      }
    } finally {
      loops.delete(name)
    }
  }
  const loop: Loop = { wishes, done: Promise.resolve() }
  loops.set(name, loop)
  loop.done = run()
  return loop.done
}

/** Loads how a change is split into walkthroughs. Returns the last reply, once nothing is being written. */
export async function loadWalkPlan(changeId: string, wishes: Wishes = {}): Promise<KeptPlan> {
  // If this fails, keep the known parts.
  const last = walkPlanCache.get(changeId)?.plan
  await follow(`plan ${changeId}`, wishes, async (wishes) => {
    const reply = await readAiText(engineUrl('GET /api/walk-plan', { s: changeId, ...wishes }), 'small')
    const before = walkPlanCache.get(changeId)
    const isSplit = hasWalkPlan(changeId)
    walkPlanCache.set(changeId, reply.state === 'error' ? { ...reply, plan: last, isSplit } : reply)
    if (changeId === pageState.openId && (before || reply.state !== 'small')) drawPane()
    return reply.state === 'working'
  })
  return walkPlanCache.get(changeId)!
}

/** Redraws the pane. If the height of the header changes, the code below keeps its position. */
export function drawPane(): void {
  const pane = byId('pane')
  const headHeight = () => pane.querySelector<HTMLElement>(':scope > .walkhead')?.offsetHeight ?? 0
  const before = headHeight()
  redrawPane()
  if (pane.scrollTop > 0) pane.scrollTop += headHeight() - before
}

const walkthroughUrl = ({ at, sub, part }: Tour, wishes: Wishes) =>
  sub
    ? engineUrl('GET /api/comment-walk', { s: at, id: sub.id, at: sub.at, ...wishes })
    : engineUrl('GET /api/walkthrough', { s: at, part, ...wishes })

/** Loads a walkthrough until it is written or another change is opened. Calls `took` after each stored reply. */
export function followWalk(tour: Tour, wishes: Pick<Wishes, 'go'>, took: () => void): Promise<void> {
  const key = walkKey(tour)
  return follow(`walk ${key}`, wishes, async (wishes) => {
    // Without its comment, a walkthrough can't be written, so this is an error.
    const missing = tour.sub ? 'error' : 'none'
    const reply = await readAiText(walkthroughUrl(tour, wishes), missing)
    // Without AI, existing walkthroughs can still be read.
    const last = reply.state === 'off' ? walkthroughCache.get(key)?.walkthrough : undefined
    keepWalk(key, last ? { ...reply, walkthrough: last } : reply)
    const { writingSince } = walkState
    if (reply.state !== 'working') writingSince.delete(key)
    else if (!writingSince.has(key)) writingSince.set(key, Date.now())
    if (pageState.openId !== tour.at) return false
    took()
    return reply.state === 'working'
  })
}

/** Loads which answers to comments have a walkthrough. */
export async function loadCommentWalks(changeId: string): Promise<void> {
  const answer = await getJson(engineUrl('GET /api/comment-walks', { s: changeId })).catch(() => undefined)
  walkState.commentWalkLists.set(changeId, answer?.walks ?? [])
}
