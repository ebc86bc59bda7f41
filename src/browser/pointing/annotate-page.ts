import type { PageBox } from '../../../common/records/page-notes.ts'
import type { PageDocument, PageElement, PageNode } from './page-types.ts'

// These functions are sent to a page as text, so they can only use what the page provides.

declare const document: PageDocument
declare const innerWidth: number
declare const innerHeight: number
declare const getComputedStyle: (element: PageElement) => Record<string, string>

/** The details of an element that a note stores. */
export interface Description {
  /** Whether the element is in the document in which the function runs, not in an inner frame's. */
  isInMainDocument: boolean
  tag: string
  selector: string
  role: string
  text: string
  html: string
  styles: Record<string, string>
}

/** Constants for the functions in the page. */
export interface Known {
  /** Pattern of attributes that may contain user input or a secret. */
  sensitive: string
  /** Roles by tag. */
  roles: Record<string, string>
  styles: readonly string[]
}

export const viewportOf = (): { w: number; h: number } => ({ w: innerWidth, h: innerHeight })

export const elementBy = (selector: string): PageElement | null => document.querySelector(selector)

export function tagOf(node: PageNode): string {
  const element = node.nodeType === 1 ? (node as PageElement) : node.parentElement
  return element ? element.tagName.toLowerCase() : ''
}

export function describe(node: PageNode, { sensitive, roles, styles }: Known): Description | undefined {
  const element = node.nodeType === 1 ? (node as PageElement) : node.parentElement
  if (!element) return undefined
  const tag = element.tagName.toLowerCase()
  const read = (name: string) => element.getAttribute(name) ?? ''

  const steps: string[] = []
  const isName = /^[a-z][\w-]*$/i
  for (let each: PageElement | null = element; each && steps.length < 5; each = each.parentElement) {
    const { tagName, parentElement } = each
    // In a form, `each.id` may be the field with that name.
    const id = each.getAttribute('id') ?? ''
    if (isName.test(id)) {
      steps.unshift(`#${id}`)
      break
    }
    // Generated names change with the next build.
    const isWritten = (name: string) => isName.test(name) && !/\d{3}|^css-|^sc-/.test(name)
    const classes = [...each.classList].filter(isWritten).slice(0, 2)
    const alike = parentElement ? [...parentElement.children].filter((other) => other.tagName === tagName) : []
    const place = alike.length > 1 ? `:nth-of-type(${alike.indexOf(each) + 1})` : ''
    steps.unshift([tagName.toLowerCase(), ...classes].join('.') + place)
  }

  // In a separate document, where nothing is loaded or run.
  const copy = document.implementation.createHTMLDocument('').importNode(element, element.outerHTML.length <= 6000)
  const secret = new RegExp(sensitive, 'i')
  for (const each of [copy, ...copy.querySelectorAll('*')]) {
    for (const { name } of [...each.attributes]) if (secret.test(name)) each.removeAttribute(name)
    if (/^(?:textarea|script|style|template)$/i.test(each.tagName)) each.innerHTML = ''
    if (/^option$/i.test(each.tagName)) each.removeAttribute('selected')
  }

  // biome-ignore lint/performance/useDomNodeTextContent: hidden text isn't what the user points at
  const { innerText = '' } = element
  const isField = /^(?:input|textarea|select)$/.test(tag)
  const text = read('aria-label') || (isField ? read('placeholder') : innerText.trim() || copy.textContent || '')
  const computed = getComputedStyle(element)
  const isPlain = (style: string) => ['', 'none', 'normal', '0px', 'rgba(0, 0, 0, 0)'].includes(style)
  return {
    isInMainDocument: element.ownerDocument === document,
    tag,
    selector: steps.join(' > '),
    role: read('role') || (roles[tag] ?? ''),
    text: text.trim().replace(/\s+/g, ' '),
    html: copy.outerHTML,
    styles: Object.fromEntries(
      styles.map((name) => [name, computed[name] ?? '']).filter(([, style = '']) => !isPlain(style)),
    ),
  }
}

/** Returns the text between two points, extended to whole words, and the boxes of its lines. */
export function textRange(
  x0: number,
  y0: number,
  x1: number,
  y1: number,
): { quote: string; rects: PageBox[] } | undefined {
  const range = document.caretRangeFromPoint(x0, y0)
  const other = document.caretRangeFromPoint(x1, y1)
  if (!range || !other) return undefined
  const { startContainer: first, startOffset: offset } = range
  range.setEnd(other.startContainer, other.startOffset)
  // The user dragged backwards: setting an end before the start has moved the start, too.
  if (range.collapsed) range.setEnd(first, offset)

  const isWord = (text: string, at: number) => /[\p{L}\p{N}$%_-]/u.test(text.charAt(at))
  const grow = (node: PageNode, at: number, step: -1 | 1) => {
    const text = node.nodeType === 3 ? (node.nodeValue ?? '') : ''
    let to = at
    while (isWord(text, step < 0 ? to - 1 : to)) to += step
    return to
  }
  range.setStart(range.startContainer, grow(range.startContainer, range.startOffset, -1))
  range.setEnd(range.endContainer, grow(range.endContainer, range.endOffset, 1))

  const around = range.commonAncestorContainer
  const inside = around.nodeType === 1 ? (around as PageElement) : around.parentElement
  if (inside?.closest('input, textarea, select, [type=password]')) return undefined

  const blockOf = (node: PageNode) => {
    let element = node.parentElement
    while (element && getComputedStyle(element).display?.startsWith('inline')) element = element.parentElement
    return element
  }
  let quote = ''
  // Only of text nodes: an element that is completely in the range would add its full width, and its text again.
  const rects: PageBox[] = []
  const part = document.createRange()
  let block: PageElement | null = null
  const texts = document.createNodeIterator(around, 4)
  for (let node = texts.nextNode(); node && quote.length < 2000; node = texts.nextNode()) {
    if (!range.intersectsNode(node) || node.parentElement?.closest('textarea, select, script, style')) continue
    const own = blockOf(node)
    // Separate the words of two paragraphs.
    if (own !== block) quote += ' '
    block = own
    const text = node.nodeValue ?? ''
    const start = node === range.startContainer ? range.startOffset : 0
    const end = node === range.endContainer ? range.endOffset : text.length
    quote += text.slice(start, end)
    part.setStart(node, start)
    part.setEnd(node, end)
    for (const { left, top, width, height } of part.getClientRects())
      if (width > 0 && height > 0) rects.push({ x: left, y: top, w: width, h: height })
  }
  quote = quote.trim().replace(/\s+/g, ' ')
  return quote ? { quote, rects: rects.slice(0, 40) } : undefined
}

/** Returns the smallest element around a box, of those at its center. */
export function holderOf({ x, y, w, h }: PageBox): PageElement {
  let element = document.elementFromPoint(x + w / 2, y + h / 2) ?? document.documentElement
  for (;;) {
    const { left, top, right, bottom } = element.getBoundingClientRect()
    const holds = left <= x && top <= y && right >= x + w && bottom >= y + h
    if (holds || !element.parentElement) return element
    element = element.parentElement
  }
}

/** React's data about an element. The page may have changed it, so don't trust it. */
export interface Fiber {
  component: unknown
  /** Stack trace of the element's creation. */
  stack: unknown
  file: unknown
  line: unknown
}

/** A component's function, or an object that wraps it. */
interface Component {
  displayName?: string
  name?: string
  render?: Component
  type?: Component
}

interface OwnFiber {
  /** For an element, the name of its tag. */
  type?: unknown
  return?: OwnFiber | null
  _debugSource?: { fileName?: unknown; lineNumber?: unknown } | null
  _debugStack?: { stack?: unknown } | null
}

export function fiberOf(node: PageNode): Fiber | undefined {
  let fiber: OwnFiber | undefined
  for (let each = node.nodeType === 1 ? (node as PageElement) : node.parentElement; each; each = each.parentElement) {
    const key = Object.getOwnPropertyNames(each).find((name) => /^__react(?:Fiber|InternalInstance)\$/.test(name))
    if (key) fiber = (each as unknown as Record<string, OwnFiber>)[key]
    if (fiber) break
  }
  if (!fiber) return undefined
  const nameOf = (component: unknown) => {
    const { displayName, name, render, type } = Object(component) as Component
    const inner = typeof component === 'function' ? { displayName, name } : (render ?? type)
    return displayName || inner?.displayName || inner?.name
  }
  let component: string | undefined = ''
  for (let each: OwnFiber | null | undefined = fiber; each && !component; each = each.return)
    component = nameOf(each.type)
  const { fileName, lineNumber } = fiber._debugSource ?? {}
  return { component, stack: fiber._debugStack?.stack, file: fileName, line: lineNumber }
}

/** The parts of a source map that are needed to find a line. */
export interface RawMap {
  sources: unknown
  sourceRoot: unknown
  mappings: unknown
}

/** Returns a script's source map. Runs in the page, so that it can't load anything that the page itself can't. */
export async function readMap(script: string): Promise<RawMap | undefined> {
  const read = async (address: string) => {
    const answer = await fetch(address)
    return answer.ok ? answer.text() : ''
  }
  const [, reference] = /.*[#@] sourceMappingURL=(\S+)/s.exec(await read(script)) ?? []
  if (!reference) return undefined
  const [, data] = /^data:[^,]*;base64,(.*)/s.exec(reference) ?? []
  const text = data
    ? new TextDecoder().decode(Uint8Array.from(atob(data), (letter) => letter.charCodeAt(0)))
    : await read(new URL(reference, script).href)
  const { sources, sourceRoot, mappings } = JSON.parse(text) as RawMap
  return { sources, sourceRoot, mappings }
}
