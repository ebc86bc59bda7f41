import { pageState, prefsState } from './state/state.ts'

const WAIT_MS = 10_000

/**
 * Returns a function that collects items and sends them together after ten quiet seconds. Of items with the same name, only
 * the last one is sent.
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

/** Whether notifications are on and the user isn't looking at the change. */
export function mayNotify(changeId: string): boolean {
  return prefsState.prefs.notifications && !isWatched(changeId)
}

export function isWatched(changeId: string): boolean {
  return document.hasFocus() && pageState.openId === changeId
}
