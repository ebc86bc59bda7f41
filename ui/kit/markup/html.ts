import { compile, type Place, type Template } from './template.ts'

/** Markup that is safe to draw. The private member makes the compiler reject any other object. */
class Markup {
  readonly #text: string
  constructor(text: string) {
    this.#text = text
  }
  get text(): string {
    return this.#text
  }
}

/** Exported as a type only, so that other modules can't create it. */
export type Html = Markup

export type Piece = Html | string | number | null | undefined | false | readonly Piece[]

const templates = new WeakMap<TemplateStringsArray, Template>()

/**
 * Creates markup and escapes the strings in it. Null, undefined and false add nothing. An attribute is omitted if that
 * is its whole value: `disabled="${busy && ''}"`.
 */
export function html(strings: TemplateStringsArray, ...pieces: Piece[]): Html {
  let template = templates.get(strings)
  if (!template) {
    template = compile(strings)
    templates.set(strings, template)
  }
  let text = template.start
  // Avoid allocations here, since long lists call this for every row.
  for (let at = 0; at < pieces.length; at++) {
    const place = template.places[at]!
    text += place.inValue ? attributeOf(place, pieces[at]) : markupOf(pieces[at])
    text += place.after
  }
  return new Markup(text)
}

/** Uses a string as markup without escaping it. Only for icons, shortcuts, Markdown and the highlighter. */
export function trusted(markup: string): Html {
  return new Markup(markup)
}

const SPECIAL = /[&<>"']/
const ALL_SPECIAL = /[&<>"']/g
const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }

/** Escapes a value for HTML. Null and undefined become ''. */
export function esc(value: unknown): string {
  const text = String(value ?? '')
  return SPECIAL.test(text) ? text.replace(ALL_SPECIAL, (character) => ENTITIES[character]!) : text
}

function markupOf(piece: Piece): string {
  if (typeof piece === 'string') return esc(piece)
  if (piece === null || piece === undefined || piece === false) return ''
  if (piece instanceof Markup) return piece.text
  if (typeof piece === 'object') return piece.map(markupOf).join('')
  return esc(piece)
}

const SAFE_LINK = /^(https?:|mailto:|\/|#|data:image\/)/i

function attributeOf({ open, link }: Place, piece: Piece): string {
  if (piece === null || piece === undefined || piece === false) return ''
  // Quotes in nested markup would end the attribute's value.
  const text = typeof piece === 'string' ? esc(piece) : markupOf(piece).replace(/["']/g, (quote) => ENTITIES[quote]!)
  const value = link && !SAFE_LINK.test(text) ? '#' : text
  return open ? `${open}${value}"` : value
}
