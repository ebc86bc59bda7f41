/** Elements whose text is searched as a whole, including that of elements within the line. */
const LINE = '.c, .no, div, p, li, h2, h3, h4, pre, td, button, summary, textarea'

/** Bars for hidden lines, text fields and line numbers aren't searched. */
const LEFT_OUT = '.exp, textarea, button.lp, .no'

/** Returns the place of each match in order, ignoring case. A match may be in several elements of the same line. */
export function findTexts(within: Element, words: string): StaticRange[] {
  // A line break in the page's source looks like a space.
  const pattern = new RegExp(words.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&').replaceAll(' ', '\\s'), 'giu')
  const places: StaticRange[] = []
  search(within, pattern, places)
  return places
}

function search(el: Element, pattern: RegExp, places: StaticRange[]): void {
  // Most elements of a long file have no match.
  if (el.textContent.search(pattern) < 0) return
  // Of a row in a diff, only the code is searched. The other cells would take most of the time.
  if (el.classList.contains('ln')) {
    searchLine([el.querySelector('.c')!], pattern, places)
    return
  }
  if (el.matches(LEFT_OUT)) return
  let line: ChildNode[] = []
  for (const child of el.childNodes) {
    if (child instanceof Element && (child.matches(LINE) || child.querySelector(LINE))) {
      searchLine(line, pattern, places)
      line = []
      search(child, pattern, places)
    } else line.push(child)
  }
  searchLine(line, pattern, places)
}

function searchLine(nodes: readonly Node[], pattern: RegExp, places: StaticRange[]): void {
  const line = nodes.map((node) => node.textContent).join('')
  if (line.search(pattern) < 0) return
  const texts = textsIn(nodes)
  let text: Text | undefined
  let start = 0
  let end = 0
  /** Continues to the text with the character before `at`. */
  const readTo = (at: number): Text => {
    while (end < at) {
      text = texts.next().value!
      start = end
      end += text.length
    }
    return text!
  }
  for (const { 0: words, index } of line.matchAll(pattern)) {
    const startContainer = readTo(index + 1)
    const startOffset = index - start
    const endContainer = readTo(index + words.length)
    places.push(new StaticRange({ startContainer, startOffset, endContainer, endOffset: index + words.length - start }))
  }
}

function* textsIn(nodes: readonly Node[]): Generator<Text, undefined> {
  for (const node of nodes) {
    const walker = document.createTreeWalker(node, NodeFilter.SHOW_TEXT)
    if (node instanceof Text) yield node
    while (walker.nextNode()) yield walker.currentNode as Text
  }
}
