import type { Html } from './html.ts'

/** What each element was given last. */
const drawn = new WeakMap<Element, string>()

/**
 * Makes `view` the content of `el`. Nodes that the view still has stay the same nodes, so focus, scroll, selected
 * text and a half-made click survive. Gives false when `el` was given exactly this last time: nothing was touched.
 */
export function draw(el: Element, view: Html): boolean {
  if (drawn.get(el) === view.text) return false
  drawn.set(el, view.text)
  const next = document.createElement('template')
  next.innerHTML = view.text
  const focused = document.activeElement
  updateChildren(el, next.content)
  // An element that moves among its neighbours loses the focus on the way.
  if (focused instanceof HTMLElement && focused !== document.activeElement && el.contains(focused)) {
    focused.focus({ preventScroll: true })
  }
  return true
}

function updateChildren(parent: Node, next: Node): void {
  const wanted = [...next.childNodes]
  const names = new Set(wanted.map(nameOf))
  const items = new Map<string, ChildNode>()
  for (const child of [...parent.childNodes]) {
    const name = nameOf(child)
    if (name && names.has(name)) items.set(name, child)
    // Gone items leave first: then those that stay needn't move.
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
    update(same, want)
  }
  while (here) {
    const rest = here.nextSibling
    here.remove()
    here = rest
  }
}

function update(node: ChildNode, want: ChildNode): void {
  if (node.isEqualNode(want)) return
  if (!(node instanceof Element && want instanceof Element)) {
    node.nodeValue = want.nodeValue
    return
  }
  for (const { name } of [...node.attributes]) if (!want.hasAttribute(name)) node.removeAttribute(name)
  for (const { name, value } of want.attributes) if (node.getAttribute(name) !== value) node.setAttribute(name, value)
  updateChildren(node, want)
}

/** The attributes by which a view tells an item from its neighbours, so that a row stays itself when others come and go. */
const IDENTITY = ['id', 'data-s', 'data-file']

function nameOf(node: Node): string {
  if (!(node instanceof Element)) return ''
  const attribute = IDENTITY.find((name) => node.hasAttribute(name))
  return attribute ? `${attribute} ${node.getAttribute(attribute)}` : ''
}
