import { pageState } from '../../../core/state/state.ts'
import { byId } from '../../../kit/markup/elements.ts'
import { markCommentsSeen } from '../sending/comment-actions.ts'

/** How long an answer has to be on screen to count as read. */
const SEEN_MS = 1000

const seenTimers = new Map<Element, ReturnType<typeof setTimeout>>()
let watched: Element[] = []
let observer: IntersectionObserver | undefined

/** Marks new answers as read once they were on screen for a moment. Call this after each redraw of the pane. */
export function watchUnseenCards(): void {
  const anyNew = pageState.comments.some((comment) => comment.unseen)
  if (!anyNew && watched.length === 0) return
  const news = anyNew ? [...byId('pane').querySelectorAll('.tcard.unseen[data-cid]')].map(newsOf) : []
  for (const el of watched) if (!news.includes(el)) forget(el)
  // Use many thresholds, because less than half of a long answer may fill the pane.
  observer ??= new IntersectionObserver(note, { threshold: Array.from({ length: 101 }, (_, at) => at / 100) })
  for (const el of news) if (!watched.includes(el)) observer.observe(el)
  watched = news
}

/** Returns the newest answer in a card, because the rest of a long card can fill the pane. */
function newsOf(card: Element): Element {
  return [...card.querySelectorAll('.turn.fresh')].at(-1) ?? card
}

function forget(el: Element): void {
  observer?.unobserve(el)
  clearTimeout(seenTimers.get(el))
  seenTimers.delete(el)
}

function note(entries: readonly IntersectionObserverEntry[]): void {
  for (const { target, intersectionRatio, intersectionRect } of entries) {
    // If half of an answer is taller than the pane, it is enough that it fills half of the pane.
    const room = (target.closest('#atl') ?? byId('pane')).clientHeight
    const isRead = intersectionRatio >= 0.5 || intersectionRect.height >= room / 2
    if (!isRead) {
      clearTimeout(seenTimers.get(target))
      seenTimers.delete(target)
    } else if (!seenTimers.has(target)) {
      const timer = setTimeout(() => markSeen(target), SEEN_MS)
      seenTimers.set(target, timer)
    }
  }
}

function markSeen(el: Element): void {
  forget(el)
  watched = watched.filter((each) => each !== el)
  if (el.isConnected) void markCommentsSeen([el.closest<HTMLElement>('.tcard')!.dataset.cid!])
}
