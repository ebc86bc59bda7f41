/** Folded lines, what is being written, and what isn't part of a text. */
const LEFT_OUT = '.exp, textarea, button.lp, .no'

/** Wraps every place of the words in a mark, whatever their case, and gives the marks in order. */
export function markTexts(within: Element, words: string): HTMLElement[] {
  const pattern = new RegExp(words.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&'), 'giu')
  // All is read before anything is written: a long diff is laid out once.
  return textsIn(within).flatMap((text) => {
    const found = [...text.data.matchAll(pattern)]
    return found.length > 0 ? markIn(text, found) : []
  })
}

function textsIn(within: Element): Text[] {
  const walker = document.createTreeWalker(within, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, (node) => {
    if (node instanceof Text) return NodeFilter.FILTER_ACCEPT
    return (node as Element).matches(LEFT_OUT) ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_SKIP
  })
  const texts: Text[] = []
  while (walker.nextNode()) texts.push(walker.currentNode as Text)
  return texts
}

function markIn(text: Text, found: readonly RegExpExecArray[]): HTMLElement[] {
  const pieces: (string | HTMLElement)[] = []
  let end = 0
  for (const { 0: words, index } of found) {
    const mark = document.createElement('mark')
    mark.className = 'fnd'
    mark.textContent = words
    pieces.push(text.data.slice(end, index), mark)
    end = index + words.length
  }
  text.replaceWith(...[...pieces, text.data.slice(end)].filter((piece) => piece !== ''))
  return pieces.filter((piece) => piece instanceof HTMLElement)
}

/** Makes marks plain text again, as it was before. Some may have gone with what they were in. */
export function unmark(marks: readonly HTMLElement[]): void {
  const parents = new Set(marks.map((mark) => mark.parentElement))
  for (const mark of marks) mark.replaceWith(...mark.childNodes)
  for (const parent of parents) parent?.normalize()
}
