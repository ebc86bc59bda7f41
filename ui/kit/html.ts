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

/** Markup with its pieces put in: texts are escaped, null, undefined and false give nothing. Quote every attribute. */
export function html(strings: TemplateStringsArray, ...pieces: Piece[]): Html {
  return new Markup(strings.reduce((text, string, at) => text + markupOf(pieces[at - 1]) + string))
}

/** Markup taken as it is: for drawings and the like that are written in the page's own code. */
export function trusted(markup: string): Html {
  return new Markup(markup)
}

function markupOf(piece: Piece): string {
  if (piece === null || piece === undefined || piece === false) return ''
  if (piece instanceof Markup) return piece.text
  if (typeof piece === 'object') return piece.map(markupOf).join('')
  return String(piece).replace(/[&<>"']/g, (character) => ENTITIES[character]!)
}

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }
