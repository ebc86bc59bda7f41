import { asNumber, asObject } from './json-values.ts'
import type { PageAnchor, PageBox, PageInfo } from './records/page-notes.ts'

const KINDS: readonly PageInfo['kind'][] = ['element', 'text', 'area']
const MOST_STYLES = 20

/** Returns a short label for the place that a page note points at. */
export function pageLabel({ kind, component, tag, quote = '' }: PageInfo): string {
  if (kind === 'text') return `“${quote.slice(0, 60)}”`
  const name = component || tag
  const element = name ? `<${name}>` : 'the page'
  return kind === 'area' ? `Area around ${element}` : element
}

/** Validates data about a place on a page, and cuts long values. Returns null if the data is invalid. */
export function cleanPage(value: unknown): PageInfo | null {
  const given = asObject(value)
  const kind = KINDS.find((each) => each === given.kind)
  if (!kind || typeof given.url !== 'string') return null
  const { w, h } = cleanBox(given.viewport)
  return {
    kind,
    url: given.url.slice(0, 2000),
    viewport: { w, h },
    tag: cut(given.tag, 40),
    component: componentName(given.component),
    selector: cut(given.selector, 300),
    role: cut(given.role, 40),
    text: cut(given.text, 200),
    quote: cut(given.quote, 500),
    html: cut(given.html, 800),
    styles: cleanStyles(given.styles),
    file: cut(given.file, 400),
    line: asNumber(given.line) || undefined,
    changed: given.changed === true || undefined,
    anchor: cleanAnchor(given.anchor),
    box: cleanBox(given.box),
  }
}

export function cleanAnchor(value: unknown): PageAnchor {
  const { node, selector, dx, dy, w, h } = asObject(value)
  return {
    node: asNumber(node),
    selector: cut(selector, 300),
    dx: asNumber(dx),
    dy: asNumber(dy),
    w: asNumber(w),
    h: asNumber(h),
  }
}

export function cleanBox(value: unknown): PageBox {
  const { x, y, w, h } = asObject(value)
  return { x: asNumber(x), y: asNumber(y), w: asNumber(w), h: asNumber(h) }
}

/** Returns the bounding box, or undefined if there are no boxes. */
export function boxAround(boxes: readonly PageBox[]): PageBox | undefined {
  if (boxes.length === 0) return undefined
  const x = Math.min(...boxes.map((box) => box.x))
  const y = Math.min(...boxes.map((box) => box.y))
  const right = Math.max(...boxes.map((box) => box.x + box.w))
  const bottom = Math.max(...boxes.map((box) => box.y + box.h))
  return { x, y, w: right - x, h: bottom - y }
}

/** Returns a component's name, or undefined if minification has shortened it to one or two letters. */
export function componentName(value: unknown): string | undefined {
  return typeof value === 'string' && /^[a-z_$][\w$.]{2,}$/i.test(value) ? value.slice(0, 80) : undefined
}

function cleanStyles(value: unknown): Record<string, string> | undefined {
  const styles = Object.entries(asObject(value)).flatMap(([name, style]) =>
    typeof style === 'string' && /^\w+$/.test(name) ? [[name, style.slice(0, 120)]] : [],
  )
  return styles.length > 0 ? Object.fromEntries(styles.slice(0, MOST_STYLES)) : undefined
}

const cut = (value: unknown, most: number): string | undefined =>
  typeof value === 'string' && value !== '' ? value.slice(0, most) : undefined
