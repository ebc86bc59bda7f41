import { forget, fragment } from '../../kit/draw.ts'
import type { Html } from '../../kit/html.ts'

/**
 * Makes `view` the content of the container, but leaves the element that matches the selector untouched if it was
 * given the same markup last time. `shown` is that markup, to be handed in as `lastShown` the next time.
 *
 * @public
 */
export function patchKeeping(
  container: Element,
  view: Html,
  selector: string,
  lastShown: string | null,
): { shown: string; kept: boolean } {
  forget(container)
  const next = fragment(view)
  const before = container.querySelector(selector)
  const after = next.querySelector(selector)
  const shown = after?.outerHTML ?? ''
  if (!before || !after || shown !== lastShown || depth(before, container) !== depth(after, next)) {
    container.replaceChildren(next)
    return { shown, kept: false }
  }
  renewAround(before, after, container)
  return { shown, kept: true }
}

function depth(el: Node, root: Node): number {
  let levels = 0
  for (let at = el.parentNode; at && at !== root; at = at.parentNode) levels++
  return levels
}

/** Level by level from the kept element up, everything beside it becomes what stands beside the new one. */
function renewAround(kept: Element, fresh: Element, container: Element): void {
  const parent = kept.parentElement!
  const from = fresh.parentNode!
  for (const child of [...parent.childNodes]) if (child !== kept) child.remove()
  const siblings = [...from.childNodes]
  const at = siblings.indexOf(fresh)
  kept.before(...siblings.slice(0, at))
  kept.after(...siblings.slice(at + 1))
  if (parent === container) return
  const wanted = from as Element
  for (const { name } of [...parent.attributes]) if (!wanted.hasAttribute(name)) parent.removeAttribute(name)
  for (const { name, value } of wanted.attributes) parent.setAttribute(name, value)
  renewAround(parent, wanted, container)
}
