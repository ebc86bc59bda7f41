/** Folded lines, what is being written, and what isn't part of a text. */
const LEFT_OUT = '.exp, textarea, button.lp, .no'

/** What is read as one text, whatever its words are wrapped in: a line of code, a paragraph, a button. */
const LINE = '.c, .no, div, p, li, h2, h3, h4, pre, td, button, summary, textarea'

/** Wraps every place of the words in marks, whatever their case, and gives the marks of each place in order. */
export function markTexts(within: Element, words: string): HTMLElement[][] {
  // A paragraph may go on in another line where the person reads a blank.
  const pattern = new RegExp(words.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&').replaceAll(' ', '\\s'), 'giu')
  // All is read before anything is written: a long diff is laid out once.
  return linesWith(within, pattern).flatMap((line) => markIn(line, pattern))
}

function linesWith(within: Element, pattern: RegExp): Text[][] {
  const walker = document.createTreeWalker(within, NodeFilter.SHOW_TEXT)
  const lines: Text[][] = []
  let line: Text[] = []
  let around: Element | null = null
  const endLine = () => {
    // Few lines hold the words, so only those are asked where they stand.
    if (lineText(line).search(pattern) >= 0 && !around!.closest(LEFT_OUT)) lines.push(line)
  }
  while (walker.nextNode()) {
    const text = walker.currentNode as Text
    const next = text.parentElement!.closest(LINE)
    if (next === around) line.push(text)
    else {
      endLine()
      line = [text]
      around = next
    }
  }
  endLine()
  return lines
}

function lineText(line: readonly Text[]): string {
  return line.length === 1 ? line[0]!.data : line.map((text) => text.data).join('')
}

function markIn(line: readonly Text[], pattern: RegExp): HTMLElement[][] {
  const places = [...lineText(line).matchAll(pattern)].map(({ 0: words, index }) => {
    return { from: index, to: index + words.length, marks: [] as HTMLElement[] }
  })
  let start = 0
  for (const text of line) {
    const { data } = text
    const pieces: (string | HTMLElement)[] = []
    let done = 0
    for (const { from, to, marks } of places) {
      const first = Math.max(from - start, done)
      const end = Math.min(to - start, data.length)
      if (first >= end) continue
      const mark = document.createElement('mark')
      mark.className = 'fnd'
      mark.textContent = data.slice(first, end)
      marks.push(mark)
      pieces.push(data.slice(done, first), mark)
      done = end
    }
    if (done > 0) text.replaceWith(...[...pieces, data.slice(done)].filter((piece) => piece !== ''))
    start += data.length
  }
  return places.map(({ marks }) => marks)
}

/** Makes marks plain text again, as it was before. Some may have gone with what they were in. */
export function unmark(marks: readonly HTMLElement[]): void {
  const parents = new Set(marks.map((mark) => mark.parentElement))
  for (const mark of marks) mark.replaceWith(...mark.childNodes)
  for (const parent of parents) parent?.normalize()
}
