/** Folded lines, what is being written, and what isn't part of a text. */
const LEFT_OUT = '.exp, textarea, button.lp, .no'

/** Wraps every place of the words in a mark, whatever their case, and gives the marks in order. */
export function markTexts(within: Element, words: string): HTMLElement[] {
  const pattern = new RegExp(words.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&'), 'giu')
  // All is read before anything is written: a long diff is laid out once.
  return textsWith(within, pattern).flatMap((text) => markIn(text, [...text.data.matchAll(pattern)]))
}

function textsWith(within: Element, pattern: RegExp): Text[] {
  const walker = document.createTreeWalker(within, NodeFilter.SHOW_TEXT)
  const texts: Text[] = []
  while (walker.nextNode()) {
    const text = walker.currentNode as Text
    // Few texts hold the words, so only those are asked where they stand.
    if (text.data.search(pattern) >= 0 && !text.parentElement!.closest(LEFT_OUT)) texts.push(text)
  }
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
