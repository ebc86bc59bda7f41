import type { Html } from './html.ts'
import { drawnApart, nameOf, patch, patchChildren } from './patch.ts'

/** What each element was given last, as a whole or row by row. It holds as long as the element is in `drawnApart`. */
const drawn = new WeakMap<Element, string>()
const drawnRows = new WeakMap<Element, Map<string, DrawnRow>>()

interface DrawnRow {
  text: string
  el: Element
  hasFields: boolean
}

/** Says whether there are fields to look for, which takes long among thousands of elements. */
const FIELD = /<(textarea|input|select)/

/**
 * Makes `view` the content of `el`. What the view still has stays the same element, so that scroll, motion and a
 * half-made click survive, and the focus stays where it was. A field shows the text or choice that the view gives it, not
 * what was typed or chosen. Gives false when `el` was given exactly this last time: nothing was touched.
 */
export function draw(el: Element, view: Html): boolean {
  const run = () => {
    if (drawnApart.has(el) && drawn.get(el) === view.text) return false
    drawnRows.delete(el)
    drawn.set(el, view.text)
    drawnApart.add(el)
    if (el.firstChild && view.text) patchChildren(el, fragment(view))
    // Much faster than through a template.
    else el.innerHTML = view.text
    return true
  }
  return keepFocus(el, run, () => (FIELD.test(view.text) ? [el] : []))
}

/** Like `draw`, for long lists: each row is one element, and only the rows that changed are touched. */
export function drawRows(el: Element, rows: readonly { key: string; row: Html }[]): boolean {
  const after = new Map<string, DrawnRow>()
  const run = () => {
    const before = drawnApart.has(el) ? drawnRows.get(el) : undefined
    drawn.delete(el)
    drawnRows.set(el, after)
    drawnApart.add(el)
    const fresh = rows.filter(({ key, row }) => before?.get(key)?.text !== row.text)
    const made = elementsIn(el, fresh.map(({ row }) => row.text).join(''), before !== undefined)
    if (made.length !== fresh.length) throw new Error('A row must be one element')
    const news = new Map(fresh.map(({ key }, at) => [key, made[at]!]))
    for (const { key, row } of rows) {
      if (after.has(key)) throw new Error(`Two rows have the key "${key}"`)
      const old = before?.get(key)
      const hasFields = news.has(key) ? FIELD.test(row.text) : old!.hasFields
      after.set(key, { text: row.text, el: renewed(old?.el, news.get(key)), hasFields })
    }
    return arrange(el, after) || fresh.length > 0
  }
  return keepFocus(el, run, () => [...after.values()].flatMap((row) => (row.hasFields ? row.el : [])))
}

/**
 * The elements of a text, as `el` would hold them; they are put there unless they are to stand apart. The browser reads
 * long texts in the name of a plain element several times as fast as in a template.
 */
function elementsIn(el: Element, text: string, apart: boolean): Element[] {
  const holder = apart ? document.createElement('template').content.ownerDocument.importNode(el, false) : el
  holder.innerHTML = text
  return [...holder.children]
}

/** The element of a row: the one it had, made new where it changed. */
function renewed(old: Element | undefined, want: Element | undefined): Element {
  if (old?.nodeName !== want?.nodeName && want) return want
  if (old && want) patch(old, want)
  return old!
}

/** Puts the rows in order with few moves, since a row that moves loses its scroll. */
function arrange(el: Element, rows: Map<string, DrawnRow>): boolean {
  const wanted = new Set([...rows.values()].map((row) => row.el))
  let moved = false
  for (const child of [...el.children]) {
    if (wanted.has(child)) continue
    child.remove()
    moved = true
  }
  let here = el.firstElementChild
  for (const row of wanted) {
    if (here !== row && here?.nextElementSibling === row) {
      // One row went down: the others needn't pass it one by one.
      el.append(here)
      here = row
      moved = true
    }
    if (here === row) here = row.nextElementSibling
    else {
      el.insertBefore(row, here)
      moved = true
    }
  }
  return moved
}

/** Elements for whoever changes a part of the page by himself, as the next drawing would have it. */
export function fragment(view: Html): DocumentFragment {
  const template = document.createElement('template')
  template.innerHTML = view.text
  return template.content
}

type Field = HTMLInputElement | HTMLTextAreaElement

/** Runs a drawing, then shows the fields' drawn texts and gives focus, selection and scroll back. */
function keepFocus(el: Element, run: () => boolean, withFields: () => Element[]): boolean {
  const had = document.activeElement
  const inside = had && had !== el && el.contains(had)
  const { selectionStart, selectionEnd, selectionDirection, scrollTop = 0 } = (inside ? had : {}) as Partial<Field>
  const changed = run()
  const reset = showDrawnTexts(el, withFields())
  if (!inside || !(changed || reset)) return changed || reset
  const name = nameOf(had)
  const now = el.contains(had)
    ? had
    : name && [...el.querySelectorAll(had.localName)].find((each) => nameOf(each) === name)
  if (!(now instanceof HTMLElement)) return true
  if (document.activeElement !== now) now.focus({ preventScroll: true })
  if (typeof selectionStart === 'number') {
    ;(now as Field).setSelectionRange(selectionStart, selectionEnd!, selectionDirection!)
  }
  now.scrollTop = scrollTop
  return true
}

/**
 * Gives fields the texts that were drawn: one that was typed in no longer takes them from its markup. Fields of a drawing
 * inside `el` are left to that.
 */
function showDrawnTexts(el: Element, withFields: Element[]): boolean {
  let changed = false
  const fields = withFields.flatMap((each) => [...each.querySelectorAll<Field>('textarea, input:not([type=file])')])
  for (const field of fields) {
    if (drawerOf(field) !== el) continue
    if (field.value !== field.defaultValue) {
      field.value = field.defaultValue
      changed = true
    }
    if ('checked' in field && field.checked !== field.defaultChecked) {
      field.checked = field.defaultChecked
      changed = true
    }
  }
  for (const select of withFields.flatMap((each) => [...each.querySelectorAll('select')])) {
    const drawn = [...select.options].findIndex((option) => option.defaultSelected)
    if (drawerOf(select) !== el || drawn < 0 || select.selectedIndex === drawn) continue
    select.selectedIndex = drawn
    changed = true
  }
  return changed
}

function drawerOf(field: Element): Element | null {
  let el = field.parentElement
  while (el && !drawnApart.has(el)) el = el.parentElement
  return el
}
