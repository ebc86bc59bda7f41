import { type Html, html } from '../../kit/html.ts'

/** What the project is made of, in one line for the header; empty until its code was scanned. */
export function stackLineHtml(): Html {
  return html``
}
