/** One of the page's fixed elements, or one that is known to be drawn. */
export function byId(id: string): HTMLElement {
  const el = document.getElementById(id)
  if (!el) throw new Error(`The page has no element "${id}"`)
  return el
}
