import { desktop, listFlags } from '../state/state.ts'

/** Tells this page from the others that are open on the same engine. */
export const pageId = Math.random().toString(36).slice(2)

const UNSEEN_MS = 5000
const LOOK_MS = 1000
const TURN = 'quillo-notifications'

/** The turn that this page has in sending notifications. */
let turn: object | undefined
/** Its wish to have one when the page that has it is closed. */
let wish: AbortController | undefined
let heardOfNeed = () => {}

/** Of all pages in a browser one sends the notifications: the one that was looked at last. */
export const sendsNotifications = (): boolean => desktop !== undefined || turn !== undefined

/** Has the page take its turn in sending notifications. */
export function shareNotifications(): void {
  const look = () => {
    // The page never asks for the permission.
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
  // The page may have taken it from itself: it hears of being seen in two ways.
  if (turn !== own) return
  turn = undefined
  waitForTurn()
}

/** What the engine tells reaches somebody through this page. */
const isNeeded = () => !document.hidden || sendsNotifications() || listFlags.pendingReviews.size > 0

/** Calls `run` once nobody has needed the page for a while. Gives what ends the watch. */
export function onceUnneeded(run: () => void): () => void {
  let since = performance.now()
  const timer = setInterval(() => {
    if (isNeeded()) since = performance.now()
    else if (performance.now() - since >= UNSEEN_MS) run()
  }, LOOK_MS)
  return () => clearInterval(timer)
}

/** Resolves when the page is needed again. */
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
