/** Returns an element that must exist. Throws if it doesn't. */
export function byId(id: string): HTMLElement {
  const el = document.getElementById(id)
  if (!el) throw new Error(`The page has no element "${id}"`)
  return el
}

/** Returns the element with this id. Appends it to the page if it doesn't exist. */
export function byIdOrNew(id: string, more: Partial<HTMLElement> = {}): HTMLElement {
  const known = document.getElementById(id)
  if (known) return known
  const el = Object.assign(document.createElement('div'), { id, ...more })
  document.body.append(el)
  return el
}
