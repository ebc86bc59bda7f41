import { sameEnds } from './same-ends.ts'

const ROLES = 'test|spec|stories|d|e2e'
const ENDING = new RegExp(`((?:\\.(?:${ROLES}))?)(\\.[a-z0-9]+)$`, 'i')
const CODE = /^\.(tsx?|jsx?|mjs|cjs)$/i
/** How much the middle counts: it decides only between cuts that tell a name from its neighbours as well. */
const TO_MIDDLE = 0.02

export interface FitOptions {
  /** Leaves out the endings that everyone expects. */
  hideCodeExt?: boolean
  /** The names that it may stand beside: the letters that tell it from them are kept. */
  among?: readonly string[]
}

/** A file's name cut so that it fits, keeping its ending: "Payment…Client.spec.rb". */
export function fitName(name: string, width: number, font: string, options: FitOptions = {}): string {
  return shorten(name, (text) => textWidth(text, font) <= width, options)
}

/** The longest form of a name that fits: without its middle, or what those around it have, too. */
export function shorten(name: string, fits: (text: string) => boolean, options: FitOptions = {}): string {
  const { stem, whole, role, extension } = partsOf(name)
  const ending = options.hideCodeExt && CODE.test(extension) ? role : whole
  if (fits(stem + ending)) return stem + ending
  const worth = worthOf(stem, stemsOf(options.among ?? []))
  let found = '…'
  // Half of what may have to go is tried at a time.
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

/** Endings are shown anyway, so that names need to differ only before them. */
function stemsOf(names: readonly string[]): readonly string[] {
  const stems = stemLists.get(names) ?? [...new Set(names.map((name) => partsOf(name).stem))]
  stemLists.set(names, stems)
  return stems
}

/** How much each letter helps to tell a text from others: the most where it differs from one in few letters. */
function worthOf(text: string, others: readonly string[]): Float64Array {
  const { length } = text
  const worth = new Float64Array(length)
  for (const other of others) {
    const [before, after] = sameEnds(text, other)
    if (before + after === 0 || text === other) continue
    let [from, to] = [before, length - after]
    // Where only the other one has more, it shows between these two.
    if (from === to) [from, to] = [from - 1, to + 1]
    const each = ((before + after) / length) ** 4 / (to - from)
    for (let at = Math.max(0, from); at < Math.min(to, length); at++) worth[at]! += each
  }
  return worth
}

/** Where so many letters can go with the least loss. The first one stays. */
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

/** Fits every element of the containers that carries its full text in `data-full`: all at once, so they are laid out once. */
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
