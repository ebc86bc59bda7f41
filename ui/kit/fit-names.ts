const ROLES = 'test|spec|stories|d|e2e'
const ENDING = new RegExp(`((?:\\.(?:${ROLES}))?)(\\.[a-z0-9]+)$`, 'i')
const CODE = /^\.(tsx?|jsx?|mjs|cjs)$/i
const WORDS = /[A-Z]+(?![a-z])|[A-Z]?[a-z\d]+|[^A-Za-z\d]+/g

/** `hideCodeExt` leaves out the endings that everyone expects. */
export interface FitOptions {
  hideCodeExt?: boolean
}

/** A file's name cut in its middle so that it fits, keeping its ending: "Payment…Client.spec.rb". */
export function fitName(name: string, width: number, font: string, options: FitOptions = {}): string {
  return shorten(name, (text) => textWidth(text, font) <= width, options)
}

/** The longest form of a name that fits, by its words and then by its letters. */
export function shorten(name: string, fits: (text: string) => boolean, { hideCodeExt }: FitOptions = {}): string {
  const [whole = '', role = '', extension = ''] = ENDING.exec(name) ?? []
  const stem = name.slice(0, name.length - whole.length)
  const ending = hideCodeExt && CODE.test(extension) ? role : whole
  if (fits(stem + ending)) return stem + ending
  const words = stem.match(WORDS) ?? []
  const tails = words.flatMap((word, at) => (at && /[a-z0-9]/i.test(word) ? [words.slice(at).join('')] : []))
  for (const head of [words[0] ?? '', '']) {
    const found = tails.map((tail) => `${head}…${tail}${ending}`).find(fits)
    if (found) return found
  }
  for (let length = stem.length - 1; length > 0; length--) {
    const cut = `${stem.slice(0, length)}…${ending}`
    if (fits(cut)) return cut
  }
  return '…'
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
