import { esc, type Html, html, trusted } from '../kit/markup/html.ts'
import { fileName } from '../kit/pieces/text.ts'
import { shownPart } from './long-lines.ts'
import { type FileRef, parseRef, scanRefs } from './refs.ts'

/** Renders a reference to a place in the code. `words` is the text that mentions it. */
export type PlaceRef = (ref: FileRef, words: Html) => Html

/** Renders a line of Markdown: links, code, references to code, and bold, italic and struck text. */
export function inlineHtml(text: string, place: PlaceRef): Html {
  return shownPart(text, (shown) =>
    PLAIN.test(shown) ? html`${shown}` : spansHtml(shown, atomsOf(shown), place, marked),
  )
}

/** Renders a line without its heading or list marker, and without bold and italic text, since it has its own style. */
export function lineHtml(text: string, place: PlaceRef): Html {
  const line = text.replace(/^\s*(?:#{1,6}|[-*]|\d+\.)\s+/, '')
  return shownPart(line, (shown) => spansHtml(shown, atomsOf(shown), place, (escaped) => marked(unmarked(escaped))))
}

/** Returns Markdown as plain text, without the markers of code, links, bold text, headings and quotes. */
export function plainText(markdown: string): string {
  let text = ''
  let at = 0
  for (const atom of atomsOf(markdown)) {
    text += markdown.slice(at, atom.at) + ('address' in atom ? (atom.label ?? atom.address) : atom.code)
    at = atom.end
  }
  text += markdown.slice(at)
  return text.replace(/\*\*([^*]+)\*\*/g, '$1').replace(/^[^\S\n]*(?:#{1,6}|>)[^\S\n]+/gm, '')
}

/** Matches texts without any Markdown or references. */
const PLAIN = /^[^`*_~[:#【]*$/

/** Code or a link. Markdown inside it has no effect. */
type Atom = { at: number; end: number } & ({ code: string } | { address: string; label?: string })

const ATOM_START = /`|!?\[|(?<![^\s(])https?:\/\/[^\s<`]+/g

/** Returns the code and links of a text, in order. Runs in a single pass, however many markers are unmatched. */
function atomsOf(text: string): Atom[] {
  const atoms: Atom[] = []
  const linkAt = linkReader(text)
  ATOM_START.lastIndex = 0
  for (let found = ATOM_START.exec(text); found; found = ATOM_START.exec(text)) {
    const { 0: start, index: at } = found
    const atom = start === '`' ? codeAt(text, at) : start[0] === 'h' ? webAt(start, at) : linkAt(at, at + start.length)
    if (!atom) continue
    atoms.push(atom)
    ATOM_START.lastIndex = atom.end
  }
  return atoms
}

function codeAt(text: string, at: number): Atom | undefined {
  const end = text.indexOf('`', at + 1)
  const code = text.slice(at + 1, end)
  return end > at + 1 && !code.includes('\n') ? { at, end: end + 1, code } : undefined
}

function webAt(written: string, at: number): Atom | undefined {
  let { length } = written
  // Trailing punctuation belongs to the sentence, and asterisks to bold text.
  while ('.,;:!?)*'.includes(written[length - 1]!)) length--
  const address = written.slice(0, length)
  return address.endsWith('://') ? undefined : { at, end: at + length, address }
}

/** Returns a reader of "label](address)". Its positions must increase from call to call. */
function linkReader(text: string): (at: number, label: number) => Atom | undefined {
  const labelEnd = nextOf(/[\]\n]/g, text)
  const addressEnd = nextOf(/[\s)]/g, text)
  return (at, start) => {
    const close = labelEnd(start)
    if (!text.startsWith('](', close)) return undefined
    const end = addressEnd(close + 2)
    if (text[end] !== ')') return undefined
    const address = text.slice(close + 2, end).replace(/^<(.*)>$/, '$1')
    return address ? { at, end: end + 1, address, label: text.slice(start, close) || fileName(address) } : undefined
  }
}

/**
 * Returns a function that finds the next match of a pattern. Positions must increase; the last match is reused as long
 * as it is ahead.
 */
function nextOf(pattern: RegExp, text: string): (from: number) => number {
  let next = -1
  return (from) => {
    if (next < from) {
      pattern.lastIndex = from
      next = pattern.exec(text)?.index ?? text.length
    }
    return next
  }
}

/** Placeholder for finished markup while the text around it is formatted. It is removed from the input. */
const KEPT = '\uE000'

function spansHtml(text: string, atoms: readonly Atom[], place: PlaceRef, mark: (escaped: string) => string): Html {
  const kept: Html[] = []
  let rest = ''
  const addWords = (words: string) => {
    let at = 0
    for (const { at: start, length, ref } of scanRefs(words)) {
      rest += words.slice(at, start) + KEPT
      at = start + length
      kept.push(place(ref, html`${words.slice(start, at)}`))
    }
    rest += words.slice(at)
  }
  let at = 0
  for (const atom of atoms) {
    addWords(text.slice(at, atom.at).replaceAll(KEPT, ''))
    rest += KEPT
    kept.push('code' in atom ? codeHtml(atom.code, place) : linkHtml(atom.address, atom.label, place))
    at = atom.end
  }
  addWords(text.slice(at).replaceAll(KEPT, ''))
  let next = 0
  return trusted(mark(esc(rest)).replaceAll(KEPT, () => kept[next++]!.text))
}

function codeHtml(code: string, place: PlaceRef): Html {
  const view = html`<code>${code}</code>`
  const ref = parseRef(code, true)
  return ref ? place(ref, view) : view
}

function linkHtml(address: string, label: string | undefined, place: PlaceRef): Html {
  const isWeb = /^https?:\/\//i.test(address)
  const ref = isWeb ? undefined : parseRef(address, true)
  // Links inside links can't be clicked.
  const inner: PlaceRef = isWeb || ref ? (_, words) => words : place
  const words = label === undefined ? address : spansHtml(label, atomsOf(label).filter(isCode), inner, marked)
  if (isWeb) return html`<a href="${address}" target="_blank" rel="noopener noreferrer">${words}</a>`
  const view = html`<span class="mdref" title="${address}">${words}</span>`
  return ref ? place(ref, view) : view
}

const isCode = (atom: Atom) => 'code' in atom

/** Formats escaped text. Formatting never spans line breaks. */
function marked(text: string): string {
  return text
    .replace(STRONG, '<strong>$1$2</strong>')
    .replace(/(?<![*\p{L}\p{N}_])\*(?![*\s])([^*\n]+)(?<!\s)\*(?![*\p{L}\p{N}_])/gu, '<em>$1</em>')
    .replace(SLANTED, '<em>$1</em>')
    .replace(/~~([^~\n]+)~~/g, '<s>$1</s>')
}

/** Underscores inside a word are part of it. */
const STRONG = /\*\*(?!\s)([^*\n]+)(?<!\s)\*\*|(?<![\p{L}\p{N}_])__(?!\s)([^_\n]+)(?<!\s)__(?![\p{L}\p{N}_])/gu
const SLANTED = /(?<![\p{L}\p{N}_])_(?![_\s])([^_\n]+)(?<!\s)_(?![\p{L}\p{N}_])/gu

const unmarked = (text: string) => text.replace(STRONG, '$1$2').replace(SLANTED, '$1')
