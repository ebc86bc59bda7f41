import { pageState, prefsState } from './state/state.ts'

const WAIT_MS = 10_000

/**
 * Collects what is to be told together: `send` gets it when nothing was added for ten seconds. Of several with the same
 * name only the latest counts.
 */
export function batch<T>(send: (items: T[]) => void, nameOf: (item: T) => unknown = (item) => item): (item: T) => void {
  const items = new Map<unknown, T>()
  let timer: ReturnType<typeof setTimeout> | undefined
  return (item) => {
    const name = nameOf(item)
    items.delete(name)
    items.set(name, item)
    clearTimeout(timer)
    timer = setTimeout(() => {
      const ready = [...items.values()]
      items.clear()
      send(ready)
    }, WAIT_MS)
  }
}

/** The person wants notices, and doesn't have this change before their eyes. */
export function mayNotify(change: string): boolean {
  return prefsState.prefs.notifications && !isWatched(change)
}

export function isWatched(change: string): boolean {
  return document.hasFocus() && pageState.cur === change
}
