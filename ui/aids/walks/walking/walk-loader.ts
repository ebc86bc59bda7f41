import type { AiOffState } from '../../../../common/records/ai.ts'
import type {
  CommentWalkReply,
  CommentWalksReply,
  WalkPlanReply,
  WalkthroughReply,
} from '../../../../common/records/walkthrough.ts'
import { readAiText } from '../../../core/engine/ai-texts.ts'
import { joinWishes } from '../../../core/engine/one-at-a-time.ts'
import { queryOf } from '../../../core/engine/page-api.ts'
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
  /** Has it written when there is none. */
  go?: boolean
  /** Also when there is one. */
  force?: boolean
}

interface Loop {
  wishes: Wishes
  done: Promise<void>
}

/** Texts that somebody follows, by name. */
const loops = new Map<string, Loop>()

/**
 * Has `ask` ask for a text until it says that nobody writes it any more. There is one loop for each text, since the
 * engine tells of a failure once: what later callers wish for goes out with its next request.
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

const asked = ({ go, force }: Wishes) => `${go ? '&go=1' : ''}${force ? '&force=1' : ''}`

/** Has the page know how a change is split for walking through it. Gives the last answer, once nobody writes one. */
export async function loadWalkPlan(changeId: string, wishes: Wishes = {}): Promise<KeptPlan> {
  // A failure leaves the parts that are known.
  const last = walkPlanCache.get(changeId)?.plan
  await follow(`plan ${changeId}`, wishes, async (wishes) => {
    const path = `/api/walk-plan${queryOf(changeId)}${asked(wishes)}`
    const reply = await readAiText<WalkPlanReply | AiOffState, 'small'>(path, 'small')
    const before = walkPlanCache.get(changeId)
    const isSplit = hasWalkPlan(changeId)
    walkPlanCache.set(changeId, reply.state === 'error' ? { ...reply, plan: last, isSplit } : reply)
    if (changeId === pageState.openId && (before || reply.state !== 'small')) drawPane()
    return reply.state === 'working'
  })
  return walkPlanCache.get(changeId)!
}

/** Draws the pane anew where it is. A note that comes into the header doesn't move the code below it. */
export function drawPane(): void {
  const pane = byId('pane')
  const headHeight = () => pane.querySelector<HTMLElement>(':scope > .walkhead')?.offsetHeight ?? 0
  const before = headHeight()
  redrawPane()
  if (pane.scrollTop > 0) pane.scrollTop += headHeight() - before
}

/** Where the engine answers for a walkthrough. */
function walkthroughUrl({ at, sub, part }: Tour): string {
  if (sub) return `/api/comment-walk${queryOf(at)}&id=${encodeURIComponent(sub.id)}&at=${encodeURIComponent(sub.at)}`
  return `/api/walkthrough${queryOf(at)}${part === undefined ? '' : `&part=${part}`}`
}

/**
 * Reads a walkthrough, and goes on while it is written and its change is open. `took` is called for each answer once it
 * is known to the page.
 */
export function followWalk(tour: Tour, wishes: Pick<Wishes, 'go'>, took: () => void): Promise<void> {
  const key = walkKey(tour)
  return follow(`walk ${key}`, wishes, async (wishes) => {
    // A comment that has gone is no walkthrough that could be written.
    const missing = tour.sub ? 'error' : 'none'
    const reply = await readAiText<WalkthroughReply | CommentWalkReply | AiOffState, typeof missing>(
      walkthroughUrl(tour) + asked(wishes),
      missing,
    )
    // Without AI nothing is written, but what was can still be read.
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

/** Has the page know which answers to comments of a change can be walked through. */
export async function loadCommentWalks(changeId: string): Promise<void> {
  const answer = await getJson<Partial<CommentWalksReply>>(`/api/comment-walks${queryOf(changeId)}`).catch(
    () => undefined,
  )
  walkState.commentWalkLists.set(changeId, answer?.walks ?? [])
}
