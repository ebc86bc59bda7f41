/** Elements with a drawing of their own. Their content is kept if the surrounding view leaves them empty. */
export const drawnApart = new WeakSet<Element>()

/** Updates the children of `parent` to match `next`. Keeps the nodes that are in both. */
export function patchChildren(parent: Node, next: Node): void {
  const wanted = [...next.childNodes]
  const names = new Set(wanted.map(nameOf))
  const items = new Map<string, ChildNode>()
  for (const child of [...parent.childNodes]) {
    const name = nameOf(child)
    if (name && names.has(name)) items.set(name, child)
    // Remove missing items first, so that the others needn't move.
    else if (name) child.remove()
  }
  let here = parent.firstChild
  for (const want of wanted) {
    const name = nameOf(want)
    const same = name ? items.get(name) : here && !nameOf(here) ? here : undefined
    items.delete(name)
    if (same?.nodeName !== want.nodeName) {
      parent.insertBefore(want, here)
      continue
    }
    if (same === here) here = here.nextSibling
    else parent.insertBefore(same, here)
    patch(same, want)
  }
  while (here) {
    const rest = here.nextSibling
    here.remove()
    here = rest
  }
}

/** Updates a node to match another one with the same `nodeName`. */
export function patch(node: ChildNode, want: ChildNode): void {
  if (node.isEqualNode(want)) return
  if (!(node instanceof Element && want instanceof Element)) {
    node.nodeValue = want.nodeValue
    return
  }
  for (const { name } of [...node.attributes]) if (!want.hasAttribute(name)) node.removeAttribute(name)
  for (const { name, value } of want.attributes) if (node.getAttribute(name) !== value) node.setAttribute(name, value)
  if (drawnApart.has(node) && !want.firstChild) return
  drawnApart.delete(node)
  patchChildren(node, want)
}

/** Data attributes that don't identify an element. */
const LOOKS = /^data-(tip|tip-delay|key|full)$/

/**
 * Returns what distinguishes an element from its siblings: its id, or else its first data attribute. Empty if it has
 * neither.
 */
export function nameOf(node: Node): string {
  if (!(node instanceof Element)) return ''
  if (node.id) return `#${node.id}`
  for (const { name, value } of node.attributes) {
    if (name.startsWith('data-') && !LOOKS.test(name)) return `${name} ${value}`
  }
  return ''
}
