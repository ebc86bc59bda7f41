const WAIT_MS = 10_000

/** Collects what is to be told together: `send` gets it when nothing was added for ten seconds. */
export function batch<T>(send: (items: T[]) => void): (item: T) => void {
  let items: T[] = []
  let timer: ReturnType<typeof setTimeout> | undefined
  return (item) => {
    items.push(item)
    clearTimeout(timer)
    timer = setTimeout(() => {
      const ready = items
      items = []
      send(ready)
    }, WAIT_MS)
  }
}
