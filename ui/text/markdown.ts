import type { Image } from '../../common/records/comments.ts'
import { type Html, html } from '../kit/markup/html.ts'
import { folderName } from '../kit/pieces/text.ts'
import { stripAgentTags } from './agent-tags.ts'
import { codeBlockHtml } from './fence.ts'
import { inlineHtml, type PlaceRef } from './inline.ts'

/** Renders the parts of a text that depend on the page. */
export interface Embeds {
  place: PlaceRef
  /** Renders an attached image or video. */
  media(image: Image, label: string): Html
  /** Renders an image with a web address. */
  remote(address: string, label: string): Html
  /** Whether the user has expanded the block of code with this text. */
  isOpen(code: string): boolean
}

interface Context extends Embeds {
  /** The images attached to the text; empty inside lists and quotes. */
  images: readonly Image[]
  depth: number
}

type Lines = readonly string[]

/** The markup of a block, and the index of the line after it. */
type Block = [view: Html, end: number]

/** The readers of all block types. The first one that recognizes a line wins. */
const BLOCKS: ((lines: Lines, at: number, context: Context) => Block | undefined)[] = [
  fence,
  heading,
  rule,
  quote,
  bareDiff,
  list,
  imageTable,
  table,
  pipeRow,
  loneImage,
]

const MOST_DEPTH = 20

/** Renders Markdown from agents. Images in the text are replaced by the attached ones with the same name. */
export function markdownHtml(text: string, embeds: Embeds, images: readonly Image[] = []): Html {
  return blocksHtml(stripAgentTags(text.replace(/\r\n?/g, '\n')).split('\n'), { ...embeds, images, depth: 0 })
}

/** Returns the attached images that are shown inside the text. */
export function imagesIn(text: string, images: readonly Image[]): ReadonlySet<Image> {
  const shown = new Set<Image>()
  const nothing = () => html``
  const media = (image: Image) => {
    shown.add(image)
    return html``
  }
  markdownHtml(text, { place: nothing, media, remote: nothing, isOpen: () => false }, images)
  return shown
}

function blocksHtml(lines: Lines, context: Context): Html {
  if (context.depth > MOST_DEPTH) return html`<p>${joined(lines, (line) => html`${line}`)}</p>`
  const views: Html[] = []
  for (let at = 0; at < lines.length; ) {
    if (isBlank(lines[at]!)) {
      at++
      continue
    }
    const [view, end] = blockAt(lines, at, context)
    views.push(view)
    at = end
  }
  return html`${views}`
}

function blockAt(lines: Lines, at: number, context: Context): Block {
  for (const read of BLOCKS) {
    const block = read(lines, at, context)
    if (block) return block
  }
  return paragraph(lines, at, context)
}

/** Renders the content of a quote or list item. */
function innerHtml(lines: Lines, context: Context): Html {
  return blocksHtml(lines, { ...context, images: [], depth: context.depth + 1 })
}

const isBlank = (line: string) => line.trim() === ''

function joined(lines: Lines, view: (line: string) => Html): Html[] {
  return lines.map((line, at) => html`${at > 0 && html`<br>`}${view(line)}`)
}

const FENCE = /^\s*(?:(`{3,})([^`]*)$|(~{3,})(.*))/

function fence(lines: Lines, at: number, { isOpen }: Context): Block | undefined {
  const found = FENCE.exec(lines[at]!)
  if (!found) return undefined
  const marks = found[1] ?? found[3]!
  let end = at + 1
  while (end < lines.length && !lines[end]!.trimStart().startsWith(marks)) end++
  const body = lines.slice(at + 1, end)
  const indents = body.filter((line) => !isBlank(line)).map(indentOf)
  const common = indents.reduce((least, indent) => Math.min(least, indent), Number.POSITIVE_INFINITY)
  const code = body.map((line) => withoutIndent(line, common))
  return [codeBlockHtml(found[2] ?? found[4] ?? '', code, isOpen), end + 1]
}

/** Returns the width of a line's indentation. A tab counts as two spaces. */
function indentOf(line: string): number {
  return widthOf(/^\s*/.exec(line)![0])
}

function widthOf(text: string): number {
  let width = 0
  for (const character of text) width += character === '\t' ? 2 : 1
  return width
}

/** Removes indentation up to a width, but no text. */
function withoutIndent(line: string, width: number): string {
  let at = 0
  for (let taken = 0; at < line.length && /\s/.test(line[at]!); at++) {
    taken += line[at] === '\t' ? 2 : 1
    if (taken > width) break
  }
  return line.slice(at)
}

const HEADING = /^#{1,6}\s/

function heading(lines: Lines, at: number, { place }: Context): Block | undefined {
  const line = lines[at]!
  if (!HEADING.test(line)) return undefined
  const text = line.replace(/^#+/, '').trim()
  let end = text.length
  while (text[end - 1] === '#') end--
  // Keep a "#" that belongs to a word, as in "About C#".
  const title = end === 0 || /\s/.test(text[end - 1]!) ? text.slice(0, end).trimEnd() : text
  return [html`<p class="mdh">${inlineHtml(title, place)}</p>`, at + 1]
}

const RULE = /^\s*([-*_])(?:\s*\1){2,}\s*$/

function rule(lines: Lines, at: number): Block | undefined {
  return RULE.test(lines[at]!) ? [html`<hr>`, at + 1] : undefined
}

const QUOTE = /^\s*>\s?/

function quote(lines: Lines, at: number, context: Context): Block | undefined {
  const end = endOfRun(lines, at, (line) => QUOTE.test(line))
  if (end === at) return undefined
  const quoted = lines.slice(at, end).map((line) => line.replace(QUOTE, ''))
  return [html`<blockquote>${innerHtml(quoted, context)}</blockquote>`, end]
}

function endOfRun(lines: Lines, from: number, belongs: (line: string) => boolean): number {
  let end = from
  while (end < lines.length && belongs(lines[end]!)) end++
  return end
}

function bareDiff(lines: Lines, at: number, { isOpen }: Context): Block | undefined {
  const end = bareDiffEnd(lines, at)
  return end < 0 ? undefined : [codeBlockHtml('diff', lines.slice(at, end), isOpen), end]
}

/** Returns the end of a diff without a fence, or -1. Lines with both "+" and "-" are a diff, not a list. */
export function bareDiffEnd(lines: Lines, start: number): number {
  const end = endOfRun(lines, start, (line) => /^[-+](?:\s|$)/.test(line))
  const has = (sign: string) => lines.slice(start, end).some((line) => line.startsWith(sign))
  return end > start && has('+') && has('-') ? end : -1
}

const ITEM = /^(\s*)([-*+]|\d+[.)])(\s+)/
const isOrdered = (marker: string) => /^\d/.test(marker)

/** Whether a line starts a new block instead of continuing a paragraph. */
function startsBlock(line: string): boolean {
  // A cheap test first, since most lines start with a letter.
  return /^[\s`~#>\-*+_\d]/.test(line) && [FENCE, HEADING, QUOTE, ITEM, RULE].some((start) => start.test(line))
}

function list(lines: Lines, from: number, context: Context): Block | undefined {
  const first = ITEM.exec(lines[from]!)
  if (!first) return undefined
  const indent = indentOf(lines[from]!)
  const ordered = isOrdered(first[2]!)
  const startsItem = (line: string) => {
    const item = ITEM.exec(line)
    return item && indentOf(line) === indent && isOrdered(item[2]!) === ordered ? item : undefined
  }
  const items: { body: string[]; column: number }[] = []
  let at = from
  while (at < lines.length) {
    const line = lines[at]!
    const item = startsItem(line)
    const last = items.at(-1)
    if (item) items.push({ body: [line.slice(item[0].length)], column: widthOf(item[0]) })
    else if (isBlank(line)) {
      const next = endOfRun(lines, at, isBlank)
      if (next === lines.length || !(indentOf(lines[next]!) > indent || startsItem(lines[next]!))) break
      last!.body.push(...Array<string>(next - at).fill(''))
      at = next
      continue
    } else if (indentOf(line) > indent) {
      last!.body.push(withoutIndent(line, Math.min(indentOf(line), last!.column)))
    } else if (startsBlock(line)) break
    else last!.body.push(line.trim())
    at++
  }
  const views = items.map(({ body }) => itemHtml(body, context))
  const start = Number.parseInt(first[2]!, 10)
  return [ordered ? html`<ol start="${start > 1 && start}">${views}</ol>` : html`<ul>${views}</ul>`, at]
}

function itemHtml([first = '', ...rest]: Lines, context: Context): Html {
  const task = /^\[([ xX])\]\s+/.exec(first)
  if (!task) return html`<li>${innerHtml([first, ...rest], context)}</li>`
  const done = task[1] !== ' '
  const box = html`<span role="img" aria-label="${done ? 'Done' : 'To do'}">${done ? '☑' : '☐'}</span>`
  return html`<li class="mdtask">${box}<div>${innerHtml([first.slice(task[0].length), ...rest], context)}</div></li>`
}

interface NamedImage {
  label: string
  address: string
}

const IMAGE = /^!\[([^\]]*)\]\((?:<([^<>]+)>|([^\s()<>]+))\)$/

function imageIn(text: string): NamedImage | undefined {
  const found = IMAGE.exec(text)
  return found ? { label: found[1]!, address: (found[2] ?? found[3])! } : undefined
}

function cellsOf(line: string): string[] {
  const row = line.trim().replace(/^\|/, '').replace(/\|$/, '')
  return row.split('|').map((cell) => cell.trim())
}

function isSeparator(line = ''): boolean {
  if (!line.includes('-')) return false
  const cells = cellsOf(line)
  return cells.length > 1 && cells.every((cell) => /^:?-+:?$/.test(cell))
}

function isImageRow(line = ''): boolean {
  if (!(line.includes('|') && line.includes('!['))) return false
  return cellsOf(line).every((cell) => cell === '' || imageIn(cell))
}

/** Renders a table of images as figures side by side, with the column titles as captions. */
function imageTable(lines: Lines, at: number, context: Context): Block | undefined {
  if (!lines[at]!.startsWith('|')) return undefined
  const from = at + (isSeparator(lines[at + 1]) ? 2 : 1)
  const end = endOfRun(lines, from, isImageRow)
  if (end === from) return undefined
  const titles = cellsOf(lines[at]!)
  const figures = lines.slice(from, end).flatMap((line) =>
    cellsOf(line).flatMap((cell, column) => {
      const image = imageIn(cell)
      if (!image) return []
      const label = image.label || titles[column] || ''
      return figureHtml(image.address, label, inlineHtml(titles[column] || image.label, context.place), context)
    }),
  )
  return [html`<div class="mdfig">${figures}</div>`, end]
}

function figureHtml(address: string, label: string, caption: Html, context: Context): Html {
  return html`<figure>${imageHtml(address, label, context)}${caption.text && html`<figcaption>${caption}</figcaption>`}</figure>`
}

/** Renders an image: the attached one with its name, or else the one at its address. */
function imageHtml(address: string, label: string, { images, media, remote }: Context): Html {
  const name = folderName(address)
  const image = images.find((each) => each.name === name) ?? images.find((each) => address.endsWith(`/${each.name}`))
  if (image) return media(image, label || image.caption || image.name)
  if (/^https?:/i.test(address)) return remote(address, label)
  if (/^data:image\//i.test(address)) return html`<img src="${address}" alt="${label}">`
  return html`<span class="mdimgph" title="${address}">${name}</span>`
}

function table(lines: Lines, at: number, { place }: Context): Block | undefined {
  if (!lines[at]!.includes('|') || !isSeparator(lines[at + 1])) return undefined
  const head = cellsOf(lines[at]!)
  const end = endOfRun(lines, at + 2, (line) => line.includes('|'))
  const rows = lines.slice(at + 2, end).map((line) => {
    const cells = cellsOf(line).slice(0, head.length)
    const missing = head.length - cells.length
    return html`<tr>${cells.map((cell) => html`<td>${inlineHtml(cell, place)}</td>`)}${missing > 0 && html`<td colspan="${missing}"></td>`}</tr>`
  })
  const titles = head.map((cell) => html`<th>${inlineHtml(cell, place)}</th>`)
  const view = html`<div class="mdtable"><table><thead><tr>${titles}</tr></thead><tbody>${rows}</tbody></table></div>`
  return [view, end]
}

/** Hides the rest of an image table if the agent has attached the images separately. */
function pipeRow(lines: Lines, at: number, { images, place }: Context): Block | undefined {
  const line = lines[at]!.trim()
  if (line.length < 2 || !line.startsWith('|') || !line.endsWith('|') || lines[at + 1]?.includes('|')) return undefined
  if (images.length > 0) return [html``, at + 1]
  const cells = cellsOf(line).map((cell, column) => html`${column > 0 && ' · '}${inlineHtml(cell, place)}`)
  return [html`<p>${cells}</p>`, at + 1]
}

function loneImage(lines: Lines, at: number, context: Context): Block | undefined {
  const image = imageIn(lines[at]!.trim())
  if (!image) return undefined
  const { address, label } = image
  return [html`<div class="mdfig one">${figureHtml(address, label, html`${label}`, context)}</div>`, at + 1]
}

function paragraph(lines: Lines, at: number, { images, place }: Context): Block {
  const end = endOfRun(lines, at + 1, (line) => !isBlank(line) && !startsBlock(line))
  const trimmed = lines.slice(at, end).map((line) => line.trim())
  const words = images.length > 0 ? trimmed.map(withoutImageJoiners).filter(Boolean) : trimmed
  return [words.length > 0 ? html`<p>${joined(words, (line) => inlineHtml(line, place))}</p>` : html``, end]
}

/** Removes separators at the end of a line, which remain if the images between them were attached separately. */
export function withoutImageJoiners(line: string): string {
  let end = line.length
  while (end > 0 && /[·•|\s]/.test(line[end - 1]!)) end--
  return line.slice(0, end)
}
