import { esc, type Html, html, trusted } from '../kit/markup/html.ts'
import { fileName } from '../kit/pieces/text.ts'
import { type FileRef, parseRef, scanRefs } from './refs.ts'

/** Gives what stands for a place in the code, from the words that name it. */
export type PlaceRef = (ref: FileRef, words: Html) => Html

/** One line of markdown, with links, code, places, and bold, slanted and struck words. */
export function inlineHtml(text: string, place: PlaceRef): Html {
  return PLAIN.test(text) ? html`${text}` : spansHtml(text, atomsOf(text), place, marked)
}

/** The same without the mark of a heading or list, and without bold words: the line has a look of its own. */
export function lineHtml(text: string, place: PlaceRef): Html {
  const line = text.replace(/^\s*(?:#{1,6}|[-*]|\d+\.)\s+/, '')
  return spansHtml(line, atomsOf(line), place, (escaped) => marked(unmarked(escaped)))
}

/** Markdown as people would read it aloud: code, links and bold words without their marks. */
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

/** Texts without any of this are what they are. */
const PLAIN = /^[^`*_~[:#【]*$/

/** Code or a link: no mark around it changes what it says. */
type Atom = { at: number; end: number } & ({ code: string } | { address: string; label?: string })

const ATOM_START = /`|!?\[|(?<![^\s(])https?:\/\/[^\s<`]+/g

/** The code and links of a text, in order. It is gone through once, however many of its marks lead nowhere. */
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
  // A sentence that ends with an address has its own mark behind it, and bold words have theirs.
  while ('.,;:!?)*'.includes(written[length - 1]!)) length--
  const address = written.slice(0, length)
  return address.endsWith('://') ? undefined : { at, end: at + length, address }
}

/** Reads "label](address)" at ever later places of a text. */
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

/** Where a pattern matches next. What was found is kept for as long as it lies ahead. */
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

/** Stands for a piece of markup while the words around it get their marks. A text that holds it keeps it. */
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
  // A link inside a link could not be clicked.
  const inner: PlaceRef = isWeb || ref ? (_, words) => words : place
  const words = label === undefined ? address : spansHtml(label, atomsOf(label).filter(isCode), inner, marked)
  if (isWeb) return html`<a href="${address}" target="_blank" rel="noopener noreferrer">${words}</a>`
  const view = html`<span class="mdref" title="${address}">${words}</span>`
  return ref ? place(ref, view) : view
}

const isCode = (atom: Atom) => 'code' in atom

/** Marks in an escaped text, none of which spans a line break. */
function marked(text: string): string {
  return text
    .replace(STRONG, '<strong>$1$2</strong>')
    .replace(/(?<![*\p{L}\p{N}_])\*(?![*\s])([^*\n]+)(?<!\s)\*(?![*\p{L}\p{N}_])/gu, '<em>$1</em>')
    .replace(SLANTED, '<em>$1</em>')
    .replace(/~~([^~\n]+)~~/g, '<s>$1</s>')
}

/** Underscores within a word belong to its name. */
const STRONG = /\*\*(?!\s)([^*\n]+)(?<!\s)\*\*|(?<![\p{L}\p{N}_])__(?!\s)([^_\n]+)(?<!\s)__(?![\p{L}\p{N}_])/gu
const SLANTED = /(?<![\p{L}\p{N}_])_(?![_\s])([^_\n]+)(?<!\s)_(?![\p{L}\p{N}_])/gu

const unmarked = (text: string) => text.replace(STRONG, '$1$2').replace(SLANTED, '$1')
