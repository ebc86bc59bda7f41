import { ports } from '../../core/ports.ts'
import { desktop, pageState, prefsState } from '../../core/state.ts'
import { openChange } from '../open/open-change.ts'
import { loadCurrentView } from '../open/view.ts'

/** The person wants notices, and doesn't have this change before their eyes. */
export function mayNotify(id: string): boolean {
  return prefsState.prefs.notifications && !isWatched(id)
}

export function isWatched(id: string): boolean {
  return document.hasFocus() && pageState.cur === id
}

/** Tells the person outside of the page. In a browser `shown` runs once a click has opened the change. */
export function notify(title: string, body: string, session: string, shown?: () => void): void {
  if (desktop) {
    desktop.notify({ title, body, session })
    return
  }
  // The page never asks for the permission.
  if (globalThis.Notification?.permission !== 'granted') return
  new Notification(title, { body }).onclick = () => {
    window.focus()
    void openFromOutside(session, shown)
  }
}

const AGENT = '#agent'

/** Opens a change; with "#agent" behind its id, at its conversation. */
export async function openFromOutside(session: string, shown?: () => void): Promise<void> {
  const atAgent = session.endsWith(AGENT)
  const id = atAgent ? session.slice(0, -AGENT.length) : session
  if (!pageState.sessions.some((change) => change.id === id)) return
  openChange(id)
  ports.review.setSelectionPath([])
  // It may have to be loaded first.
  await loadCurrentView()
  if (pageState.cur !== id) return
  if (atAgent) ports.review.openAgentTab(false)
  shown?.()
}
