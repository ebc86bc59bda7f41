import { desktop, listFlags } from '../state/state.ts'

/** Identifies this page among all open pages of the engine. */
export const pageId = Math.random().toString(36).slice(2)

const UNSEEN_MS = 5000
const POLL_MS = 1000
const TURN = 'quillo-notifications'

/** Set while this page holds the lock for sending notifications. */
let turn: object | undefined
/** Aborts the pending request for the lock. */
let wish: AbortController | undefined
let heardOfNeed = () => {}

/** Whether this page sends the notifications. Of all pages in a browser, it's the one that was visible last. */
export const sendsNotifications = (): boolean => desktop !== undefined || turn !== undefined

/** Starts competing with other pages for the right to send notifications. */
export function shareNotifications(): void {
  const look = () => {
    // Notifications need a permission, which the page never requests itself.
    if (desktop || turn || globalThis.Notification?.permission !== 'granted') return
    if (!document.hidden) {
      wish?.abort()
      void takeTurn({ steal: true })
    } else if (!wish) waitForTurn()
  }
  document.addEventListener('visibilitychange', look)
  window.addEventListener('focus', look)
  look()
}

function waitForTurn(): void {
  wish = new AbortController()
  void takeTurn({ signal: wish.signal })
}

async function takeTurn(how: LockOptions): Promise<void> {
  const own = {}
  const untilTaken = () => {
    turn = own
    heardOfNeed()
    return new Promise(() => {})
  }
  await navigator.locks.request(TURN, how, untilTaken).catch(() => {})
  // Becoming visible fires two events, so the page may have taken the lock from itself.
  if (turn !== own) return
  turn = undefined
  waitForTurn()
}

/** Whether anyone would notice events: the page is visible, sends notifications or waits for a checkout. */
const isNeeded = () => !document.hidden || sendsNotifications() || listFlags.pendingReviews.size > 0

/** Calls `run` when the page hasn't been needed for a while. Returns a function that stops watching. */
export function onceUnneeded(run: () => void): () => void {
  let since = performance.now()
  const timer = setInterval(() => {
    if (isNeeded()) since = performance.now()
    else if (performance.now() - since >= UNSEEN_MS) run()
  }, POLL_MS)
  return () => clearInterval(timer)
}

export function whenNeeded(): Promise<void> {
  return new Promise((resolve) => {
    heardOfNeed = () => {
      if (!isNeeded()) return
      document.removeEventListener('visibilitychange', heardOfNeed)
      resolve()
    }
    document.addEventListener('visibilitychange', heardOfNeed)
    heardOfNeed()
  })
}
