import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { SavedPage } from '../../../common/records/saved-page.ts'
import { PKG_ROOT } from '../../base/state/home.ts'

/** The start of every complete page that the engine sends. */
export const DOCTYPE = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1, viewport-fit=cover">
`

const DATA = '<script id="quillmap-data"></script>'
const SCRIPT = '<script type="module" src="app.js"></script>'

export const uiFile = (name: string): string => join(PKG_ROOT, 'dist/ui', name)

export interface PageOptions {
  /** Embedded data for a page that runs without an engine. */
  data?: SavedPage
  /** Omits the doctype, so that the result can be part of another page. */
  fragment?: boolean
}

/** Returns the HTML of the page as last built. */
export async function page({ data, fragment }: PageOptions = {}): Promise<string> {
  const markup = await readFile(uiFile('index.html'), 'utf8')
  const whole = data ? withData(await withFonts(markup), await readFile(uiFile('app.js'), 'utf8'), data) : markup
  return fragment ? whole : DOCTYPE + whole
}

/** Embeds the fonts that the page otherwise loads as files. */
async function withFonts(markup: string): Promise<string> {
  const names = new Set(markup.match(/(?<=url\()fonts\/[\w-]+\.woff2(?=\))/g))
  let whole = markup
  for (const name of names) {
    const font = await readFile(uiFile(name), 'base64')
    whole = whole.replaceAll(`url(${name})`, `url(data:font/woff2;base64,${font})`)
  }
  return whole
}

/** Embeds the page's script and data in its markup. */
export function withData(markup: string, script: string, data: unknown): string {
  const values = JSON.stringify(data).replaceAll('<', '\\u003c')
  // Inside a script element, these would end it or hide its end from the browser.
  const code = script
    .replace(/\/\/# sourceMappingURL=.*/, '')
    .replace(/<\/(script)/gi, '<\\/$1')
    .replaceAll('<!--', '\\x3C!--')
  // Replace with functions, since the data and the script may contain patterns such as `$&`.
  return markup
    .replace(DATA, () => `<script id="quillmap-data">window.__QUILLMAP__ = ${values};</script>`)
    .replace(SCRIPT, () => `<script type="module">${code}</script>`)
}
