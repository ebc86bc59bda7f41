import type { PageQuestion } from '../../../common/records/browser.ts'

interface Box {
  left: number
  top: number
  width: number
  height: number
}

interface Option {
  label: string
  disabled: boolean
  parentElement: { label?: string; disabled?: boolean }
}

interface PageElement {
  shadowRoot?: { activeElement: PageElement | null } | null
  contentDocument?: { activeElement: PageElement | null } | null
  clientLeft: number
  clientTop: number
  options: Iterable<Option>
  selectedIndex: number
  matches(selector: string): boolean
  getBoundingClientRect(): Box
  dispatchEvent(event: unknown): void
}

/** The used parts of the page. */
declare const document: { activeElement: PageElement | null }
declare const getComputedStyle: (el: PageElement) => { appearance: string }
declare const Event: new (type: string, init: object) => unknown

/**
 * Returns the open list of the focused `<select>`, or null. Browsers show it in a window of its own, unless the page
 * styles it. First selects the option at `pick`, as if the user had, unless it is -1. Sent to the page as text, so it can
 * only use what the page provides.
 */
export function openList(pick: number): PageQuestion | null {
  let el = document.activeElement
  let [x, y] = [0, 0]
  for (let inner = el; inner; ) {
    el = inner
    inner = el.shadowRoot?.activeElement ?? el.contentDocument?.activeElement ?? null
    if (!el.contentDocument) continue
    const frame = el.getBoundingClientRect()
    x += frame.left + el.clientLeft
    y += frame.top + el.clientTop
  }
  if (!el?.matches('select')) return null
  if (pick >= 0 && pick !== el.selectedIndex) {
    el.selectedIndex = pick
    for (const type of ['input', 'change']) el.dispatchEvent(new Event(type, { bubbles: true, composed: true }))
  }
  if (!el.matches(':open') || getComputedStyle(el).appearance === 'base-select') return null
  const { left, top, width, height } = el.getBoundingClientRect()
  const options = [...el.options].slice(0, 2000).map(({ label, disabled, parentElement: group }) => ({
    label,
    ...(group.label && { group: group.label }),
    ...((disabled || group.disabled) && { disabled: true as const }),
  }))
  return { kind: 'list', options, at: el.selectedIndex, box: { x: x + left, y: y + top, w: width, h: height } }
}
