import { compile, type Place, type Template } from './template.ts'

/** Markup that is safe to draw. The private member keeps every other value from passing for it. */
class Markup {
  readonly #text: string
  constructor(text: string) {
    this.#text = text
  }
  get text(): string {
    return this.#text
  }
}

/** Made by this module alone. */
export type Html = Markup

export type Piece = Html | string | number | null | undefined | false | readonly Piece[]

const templates = new WeakMap<TemplateStringsArray, Template>()

/**
 * Markup with its pieces put in: texts are escaped; null, undefined and false give nothing. An attribute whose whole
 * value is nothing is left out: `disabled="${busy && ''}"`.
 */
export function html(strings: TemplateStringsArray, ...pieces: Piece[]): Html {
  let template = templates.get(strings)
  if (!template) {
    template = compile(strings)
    templates.set(strings, template)
  }
  let text = template.start
  // Long lists come through here row by row, so this loop makes nothing but text.
  for (let at = 0; at < pieces.length; at++) {
    const place = template.places[at]!
    text += place.inValue ? attributeOf(place, pieces[at]) : markupOf(pieces[at])
    text += place.after
  }
  return new Markup(text)
}

/** Markup taken as it is: for icons, key chords, markdown and the highlighter alone. */
export function trusted(markup: string): Html {
  return new Markup(markup)
}

const SPECIAL = /[&<>"']/
const ALL_SPECIAL = /[&<>"']/g
const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }

/** A value as text that means nothing to HTML; null and undefined give the empty text. */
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
  // In an attribute markup is text like any other, and its quotes would end the value.
  const text = typeof piece === 'string' ? esc(piece) : markupOf(piece).replace(/["']/g, (quote) => ENTITIES[quote]!)
  const value = link && !SAFE_LINK.test(text) ? '#' : text
  return open ? `${open}${value}"` : value
}
