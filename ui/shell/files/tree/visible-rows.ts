import { drawRows } from '../../../kit/markup/draw.ts'
import { byId } from '../../../kit/markup/elements.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import type { TreeRow } from './tree-rows.ts'

/** In pixels. Must match the style sheet. */
const ROW_HEIGHT = 26
/** The number of rows that are drawn above and below the visible ones. */
const MARGIN = 50

/** Draws the rows of the file tree that are visible or close to it: a change can have thousands of files. */
export class VisibleRows {
  #rows: readonly TreeRow[] = []
  #view: (row: TreeRow) => Html = () => html``
  /** The indexes of the drawn rows; the last is exclusive. */
  #first = 0
  #last = 0

  get #el(): HTMLElement {
    return byId('ftree')
  }

  /** Returns whether anything has changed. */
  draw(rows: readonly TreeRow[], view: (row: TreeRow) => Html): boolean {
    this.#rows = rows
    this.#view = view
    return this.#drawAround(this.#range())
  }

  /** Call this when the tree was scrolled or resized. */
  update(): void {
    const [first, last] = this.#range()
    const isDrawn = first >= this.#first && Math.min(last, this.#rows.length) <= this.#last
    if (!isDrawn) this.#drawAround([first, last])
  }

  /** Returns the element of a row if it is drawn. */
  element(at: number): Element | undefined {
    // The first element may take the place of the rows above.
    return at >= this.#first && at < this.#last
      ? this.#el.children[at - this.#first + Number(this.#first > 0)]
      : undefined
  }

  /** The elements that the user sees. */
  visible(): Element[] {
    const [first, last] = this.#range()
    return Array.from({ length: last - first }, (_, at) => this.element(first + at)).filter((row) => row !== undefined)
  }

  /** Scrolls to a row if it isn't completely visible: as little as possible, or until it is in the middle. */
  show(at: number, to: 'nearest' | 'middle'): void {
    const { scrollTop, clientHeight } = this.#el
    const top = at * ROW_HEIGHT
    const bottom = top + ROW_HEIGHT
    if (top >= scrollTop && bottom <= scrollTop + clientHeight) return
    const nearest = top < scrollTop ? top : bottom - clientHeight
    this.#el.scrollTop = to === 'nearest' ? nearest : top - clientHeight / 2
    this.update()
  }

  /** Returns the indexes of the visible rows. */
  #range(): [first: number, last: number] {
    const { scrollTop, clientHeight } = this.#el
    return [Math.floor(scrollTop / ROW_HEIGHT), Math.ceil((scrollTop + clientHeight) / ROW_HEIGHT)]
  }

  #drawAround([first, last]: [number, number]): boolean {
    const { length } = this.#rows
    this.#last = Math.min(last + MARGIN, length)
    this.#first = Math.max(0, Math.min(first, length) - MARGIN)
    const hadFocus = this.#el.contains(document.activeElement)
    const drawn = this.#rows.slice(this.#first, this.#last).map((row) => ({ key: row.key, row: this.#view(row) }))
    const changed = drawRows(this.#el, [
      ...spaceFor(this.#first, 'above'),
      ...drawn,
      ...spaceFor(length - this.#last, 'below'),
    ])
    this.#number()
    // The focused button may be in a row that isn't drawn any more.
    if (hadFocus && !this.#el.contains(document.activeElement)) this.#el.focus({ preventScroll: true })
    return changed
  }

  /** Tells screen readers how many rows there are, since not all of them are drawn. */
  #number(): void {
    this.#el.setAttribute('aria-rowcount', String(this.#rows.length))
    for (let at = this.#first; at < this.#last; at++) this.element(at)!.setAttribute('aria-rowindex', String(at + 1))
  }
}

/** Takes the place of rows that aren't drawn. Paths can't contain the NUL character in its key. */
const spaceFor = (rows: number, place: string) =>
  rows > 0 ? [{ key: `\0${place}`, row: html`<div role="none" style="height:${rows * ROW_HEIGHT}px"></div>` }] : []
