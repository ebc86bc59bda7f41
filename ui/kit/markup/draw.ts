import type { Html } from './html.ts'
import { drawnApart, nameOf, patch, patchChildren } from './patch.ts'

/** The markup last drawn into each element, as a whole or by row. Only valid while the element is in `drawnApart`. */
const drawn = new WeakMap<Element, string>()
const drawnRows = new WeakMap<Element, Map<string, DrawnRow>>()

interface DrawnRow {
  text: string
  el: Element
  hasFields: boolean
}

/** Detects form fields in markup, which is much faster than searching thousands of elements. */
const FIELD = /<(textarea|input|select)/

/**
 * Updates the content of `el` to `view`. Elements that are in both are kept, so that scroll positions, animations,
 * half-finished clicks and the focus survive. Fields are reset to the view's values, even if the user has changed them.
 * Returns whether anything has changed.
 */
export function draw(el: Element, view: Html): boolean {
  const run = () => {
    if (drawnApart.has(el) && drawn.get(el) === view.text) return false
    drawnRows.delete(el)
    drawn.set(el, view.text)
    drawnApart.add(el)
    if (el.firstChild && view.text) patchChildren(el, fragment(view))
    // Much faster than parsing into a template.
    else el.innerHTML = view.text
    return true
  }
  return keepFocus(el, run, () => (FIELD.test(view.text) ? [el] : []))
}

/** Like `draw`, for long lists. Each row must be a single element, and only changed rows are updated. */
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
 * Parses markup as the content of `el`, or of an empty copy if `apart` is set. For long texts, a copy is several times
 * as fast as a template.
 */
function elementsIn(el: Element, text: string, apart: boolean): Element[] {
  const holder = apart ? document.createElement('template').content.ownerDocument.importNode(el, false) : el
  holder.innerHTML = text
  return [...holder.children]
}

/** Returns the element of a row. Keeps the existing one and updates it, if possible. */
function renewed(old: Element | undefined, want: Element | undefined): Element {
  if (old?.nodeName !== want?.nodeName && want) return want
  if (old && want) patch(old, want)
  return old!
}

/** Sorts the rows with as few moves as possible, since a row that is moved loses its scroll position. */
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
      // This row has moved down. Move only this one, instead of every row that is now before it.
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

/** Parses a view, for code that inserts elements itself. The next `draw` must create the same ones. */
export function fragment(view: Html): DocumentFragment {
  const template = document.createElement('template')
  template.innerHTML = view.text
  return template.content
}

type Field = HTMLInputElement | HTMLTextAreaElement

/** Runs a drawing, resets the fields, and restores focus, selection and scroll position. */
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
 * Resets fields to their drawn values. Once the user has edited a field, its markup no longer does that. Fields of
 * separate drawings inside `el` are skipped.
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
