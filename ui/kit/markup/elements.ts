/** One of the page's fixed elements, or one that is known to be drawn. */
export function byId(id: string): HTMLElement {
  const el = document.getElementById(id)
  if (!el) throw new Error(`The page has no element "${id}"`)
  return el
}

/** The element with this id; where there is none yet, it is made so and put at the end of the page. */
export function byIdOrNew(id: string, more: Partial<HTMLElement> = {}): HTMLElement {
  const known = document.getElementById(id)
  if (known) return known
  const el = Object.assign(document.createElement('div'), { id, ...more })
  document.body.append(el)
  return el
}

/** Tells those who hear the page which row of a list the keyboard is at: none where no row has this id. */
export function nameCursor(list: HTMLElement, row: string): void {
  if (document.getElementById(row)) list.setAttribute('aria-activedescendant', row)
  else list.removeAttribute('aria-activedescendant')
}
