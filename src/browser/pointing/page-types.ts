// The used parts of the DOM. It exists only inside pages, not in the engine.

export interface PageNode {
  nodeType: number
  nodeValue: string | null
  textContent: string | null
  parentElement: PageElement | null
}

export interface PageElement extends PageNode {
  ownerDocument: PageDocument
  tagName: string
  classList: Iterable<string>
  children: Iterable<PageElement>
  attributes: Iterable<{ name: string }>
  innerText?: string
  innerHTML: string
  outerHTML: string
  getAttribute(name: string): string | null
  removeAttribute(name: string): void
  closest(selector: string): PageElement | null
  querySelectorAll(selector: string): Iterable<PageElement>
  getBoundingClientRect(): PageRect
}

export interface PageRect {
  left: number
  top: number
  right: number
  bottom: number
  width: number
  height: number
}

export interface PageRange {
  startContainer: PageNode
  startOffset: number
  endContainer: PageNode
  endOffset: number
  commonAncestorContainer: PageNode
  collapsed: boolean
  setStart(node: PageNode, offset: number): void
  setEnd(node: PageNode, offset: number): void
  intersectsNode(node: PageNode): boolean
  getClientRects(): Iterable<PageRect>
}

export interface PageDocument {
  documentElement: PageElement
  implementation: { createHTMLDocument(title: string): PageDocument }
  importNode(element: PageElement, deep: boolean): PageElement
  elementFromPoint(x: number, y: number): PageElement | null
  querySelector(selector: string): PageElement | null
  createRange(): PageRange
  caretRangeFromPoint(x: number, y: number): PageRange | null
  createNodeIterator(root: PageNode, show: number): { nextNode(): PageNode | null }
}
