import { type Html, html } from '../kit/markup/html.ts'
import { plural } from '../kit/pieces/text.ts'

/**
 * The rest of a longer line isn't shown, in characters. A minified file can be a single line, whose layout would take the
 * browser minutes.
 */
export const LONGEST_LINE = 20_000

/** Says how much of a line isn't shown. The style sheet adds the words, so that they aren't part of the line's text. */
export const restHtml = (length: number): Html =>
  html`<i class="rest" data-rest="${` … ${plural(length, 'more character')}`}"></i>`

/** Renders the part of a line that is shown with `view`. */
export function shownPart(text: string, view: (shown: string) => Html): Html {
  const rest = text.length - LONGEST_LINE
  return rest > 0 ? html`${view(text.slice(0, LONGEST_LINE))}${restHtml(rest)}` : view(text)
}
