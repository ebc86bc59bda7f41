import { pageState } from '../../core/state.ts'
import { byId } from '../../kit/elements.ts'
import { markCommentsSeen } from './actions.ts'

/** An answer counts as read when it was on screen for so long. */
const SEEN_MS = 1000

const seenTimers = new Map<Element, ReturnType<typeof setTimeout>>()
let watched: Element[] = []
let observer: IntersectionObserver | undefined

/** Has new answers count as seen once they were on screen for a moment. Call it after each drawing of the pane. */
export function watchUnseenCards(): void {
  const anyNew = pageState.comments.some((comment) => comment.unseen)
  if (!anyNew && watched.length === 0) return
  const cards = anyNew ? [...byId('pane').querySelectorAll('.tcard.unseen[data-cid]')] : []
  for (const card of watched) if (!cards.includes(card)) forget(card)
  // Much of a long card comes and goes without a half of it being passed.
  observer ??= new IntersectionObserver(note, { threshold: Array.from({ length: 101 }, (_, at) => at / 100) })
  for (const card of cards) if (!watched.includes(card)) observer.observe(card)
  watched = cards
}

function forget(card: Element): void {
  observer?.unobserve(card)
  clearTimeout(seenTimers.get(card))
  seenTimers.delete(card)
}

function note(entries: readonly IntersectionObserverEntry[]): void {
  for (const { target, intersectionRatio, intersectionRect } of entries) {
    // One that is higher than the pane can't be in sight by half.
    const room = (target.closest('#atl') ?? byId('pane')).clientHeight
    const isRead = intersectionRatio >= 0.5 || intersectionRect.height >= room / 2
    if (!isRead) {
      clearTimeout(seenTimers.get(target))
      seenTimers.delete(target)
    } else if (!seenTimers.has(target)) {
      const timer = setTimeout(() => markSeen(target as HTMLElement), SEEN_MS)
      seenTimers.set(target, timer)
    }
  }
}

function markSeen(card: HTMLElement): void {
  forget(card)
  watched = watched.filter((each) => each !== card)
  if (card.isConnected) void markCommentsSeen([card.dataset.cid!])
}
