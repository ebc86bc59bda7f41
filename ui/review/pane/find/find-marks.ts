/** Bars for hidden lines, text fields and line numbers aren't searched. */
const LEFT_OUT = '.exp, textarea, button.lp, .no'

/** Elements whose text is searched as a whole, including that of nested elements. */
const LINE = '.c, .no, div, p, li, h2, h3, h4, pre, td, button, summary, textarea'

/**
 * Marks all matches, ignoring case. Returns the marks of each match in order. A match across several elements has
 * several marks.
 */
export function markTexts(within: Element, words: string): HTMLElement[][] {
  // A line break in the page's source looks like a space.
  const pattern = new RegExp(words.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&').replaceAll(' ', '\\s'), 'giu')
  // Find all lines first, because marking replaces the nodes that the search walks through.
  return linesWith(within, pattern).flatMap((line) => markIn(line, pattern))
}

function linesWith(within: Element, pattern: RegExp): Text[][] {
  const walker = document.createTreeWalker(within, NodeFilter.SHOW_TEXT)
  const lines: Text[][] = []
  let line: Text[] = []
  let around: Element | null = null
  const endLine = () => {
    // Few lines contain the words, so look for their parents only now.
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

/** Turns marks into plain text again. A redraw may have removed some of them. */
export function unmark(marks: readonly HTMLElement[]): void {
  const parents = new Set(marks.map((mark) => mark.parentElement))
  for (const mark of marks) mark.replaceWith(...mark.childNodes)
  for (const parent of parents) parent?.normalize()
}
