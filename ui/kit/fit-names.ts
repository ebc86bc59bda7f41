import { sameEnds } from './same-ends.ts'

const ROLES = 'test|spec|stories|d|e2e'
const ENDING = new RegExp(`((?:\\.(?:${ROLES}))?)(\\.[a-z0-9]+)$`, 'i')
const CODE = /^\.(tsx?|jsx?|mjs|cjs)$/i
/** The weight of the distance to the middle: it only decides between cuts that are equally good otherwise. */
const TO_MIDDLE = 0.02

export interface FitOptions {
  /** Hides the extensions of code files. */
  hideCodeExt?: boolean
  /** Names that may be shown next to this one. The letters that distinguish it from them are kept. */
  among?: readonly string[]
}

/** Shortens a file name to a width in pixels, but keeps its ending: "Payment…Client.spec.rb". */
export function fitName(name: string, width: number, font: string, options: FitOptions = {}): string {
  return shorten(name, (text) => textWidth(text, font) <= width, options)
}

/**
 * Returns the longest form of a name that fits. Cuts its middle, or letters that it shares with the names in `among`.
 */
export function shorten(name: string, fits: (text: string) => boolean, options: FitOptions = {}): string {
  const { stem, whole, role, extension } = partsOf(name)
  const ending = options.hideCodeExt && CODE.test(extension) ? role : whole
  if (fits(stem + ending)) return stem + ending
  const worth = worthOf(stem, stemsOf(options.among ?? []))
  let found = '…'
  // A binary search for the smallest number of letters to cut.
  for (let [least, most] = [1, stem.length - 1]; least <= most; ) {
    const count = (least + most) >> 1
    const from = leastWorth(worth, count)
    const cut = `${stem.slice(0, from)}…${stem.slice(from + count)}${ending}`
    if (fits(cut)) {
      found = cut
      most = count - 1
    } else least = count + 1
  }
  return found
}

function partsOf(name: string) {
  const [whole = '', role = '', extension = ''] = ENDING.exec(name) ?? []
  return { stem: name.slice(0, name.length - whole.length), whole, role, extension }
}

const stemLists = new WeakMap<readonly string[], readonly string[]>()

/** Returns the names without their endings, since these are always shown. */
function stemsOf(names: readonly string[]): readonly string[] {
  const stems = stemLists.get(names) ?? [...new Set(names.map((name) => partsOf(name).stem))]
  stemLists.set(names, stems)
  return stems
}

/**
 * Rates how well each letter distinguishes a text from others. A difference counts more if it is small and the rest is
 * equal.
 */
function worthOf(text: string, others: readonly string[]): Float64Array {
  const { length } = text
  const worth = new Float64Array(length)
  for (const other of others) {
    const [before, after] = sameEnds(text, other)
    if (before + after === 0 || text === other) continue
    let [from, to] = [before, length - after]
    // Only the other text has letters here, so the difference shows between the letters on either side.
    if (from === to) [from, to] = [from - 1, to + 1]
    const each = ((before + after) / length) ** 4 / (to - from)
    for (let at = Math.max(0, from); at < Math.min(to, length); at++) worth[at]! += each
  }
  return worth
}

/** Returns the index at which to cut `count` letters with the least loss. The first letter is always kept. */
function leastWorth(worth: Float64Array, count: number): number {
  const middle = (worth.length - count) / 2
  let loss = 0
  for (let at = 1; at <= count; at++) loss += worth[at]!
  let [best, least] = [1, Number.POSITIVE_INFINITY]
  for (let from = 1; from + count <= worth.length; from++) {
    const all = loss + TO_MIDDLE * Math.abs(from - middle)
    if (all < least) [best, least] = [from, all]
    loss += (worth[from + count] ?? 0) - worth[from]!
  }
  return best
}

/**
 * Shortens the elements that have their full text in `data-full`. Measures all of them before changing any, so that the
 * page is laid out only once.
 */
export function fitNames(containers: Element | readonly Element[], options?: FitOptions): void {
  const names = [containers].flat().flatMap((each) => [...each.querySelectorAll<HTMLElement>('[data-full]')])
  for (const el of names) if (el.textContent !== el.dataset.full) el.textContent = el.dataset.full!
  const tight = names.flatMap((el) => {
    const width = el.clientWidth
    if (!width || el.scrollWidth <= width) return []
    const { fontStyle, fontWeight, fontSize, fontFamily } = getComputedStyle(el)
    return [{ el, width, font: `${fontStyle} ${fontWeight} ${fontSize} ${fontFamily}` }]
  })
  for (const { el, width, font } of tight) el.textContent = fitName(el.dataset.full!, width - 1, font, options)
}

let context: CanvasRenderingContext2D | null | undefined
/** Widths by font, then by text. */
const widths = new Map<string, Map<string, number>>()
const MOST_WIDTHS = 20_000

function textWidth(text: string, font: string): number {
  let known = widths.get(font)
  if (!known || known.size > MOST_WIDTHS) known = new Map()
  widths.set(font, known)
  const width = known.get(text) ?? measure(text, font)
  known.set(text, width)
  return width
}

function measure(text: string, font: string): number {
  context ??= globalThis.document?.createElement('canvas').getContext('2d')
  if (!context) return text.length * 7
  context.font = font
  return context.measureText(text).width
}
