import type { DiffLine } from '../../../common/records/diff.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { type Severity, severityDot } from '../../kit/pieces/icons.ts'
import { type LineState, renderTokens, stateBehind, type Token, tokenizeLine } from '../../text/highlight.ts'
import type { Language } from '../../text/languages.ts'
import { changedRanges, type Range } from '../../text/word-marks.ts'
import type { BarPart, DiffPart, HeaderPart, LinesPart } from './records.ts'
import { rowKey } from './rows.ts'

/** Rows lie in blocks of so many, which the browser lays out only when they come into sight. */
const BLOCK = 50

/** What a file's rows show beside their code. */
export interface DiffLook {
  path: string
  language: Language
  /** By a line's new number. */
  severities: ReadonlyMap<number, Severity>
  above: ReadonlyMap<number, Html>
  below: ReadonlyMap<number, Html>
  /** By a hunk's position: what stands above its rows. */
  hunkTops: ReadonlyMap<number, Html>
  /** Further classes of a row, for diffs in which some have any. */
  classOf?: (line: DiffLine, hunk: number) => string
  /** The file is only looked at: its lines can't be chosen. */
  isPeek?: true
}

/** A file's diff as the rows of its body, each of them one element. */
export interface DiffBody {
  rows: readonly DiffRow[]
  blocks: ReadonlyMap<string, DrawnBlock>
  /** The widths of its longest line and its highest number, in characters. */
  columns: number
  digits: number
}

interface DiffRow {
  key: string
  row: Html
  /** What `row` leaves out, for rows that stand for a block of lines. */
  block?: DrawnBlock
}

interface Block {
  lines: readonly DiffLine[]
  colours: Colours
  /** By a line's position, for those that have any. */
  extras: ReadonlyMap<number, Extras>
  top?: Html
}

/** A block is kept for the next drawing, since most stay as they are. */
export interface DrawnBlock {
  lines: readonly DiffLine[]
  /** All else that it was made from. */
  stamp: string
  /** More than lines stands in it. */
  hasCards: boolean
  /** Colours its lines, which takes long for all of a large file. */
  content: () => Html
  columns: number
  /** Where its colours lead. */
  end: Colours
}

/** The states of removed and of other lines. */
type Colours = readonly [before: LineState, now: LineState]

interface Extras {
  mark?: Range
  severity?: Severity
  classes?: string
  above?: Html
  below?: Html
}

/** Draws the parts of a diff. `last` is how the same file was drawn before. */
export function diffBody(parts: readonly DiffPart[], look: DiffLook, last?: DiffBody): DiffBody {
  const rows: DiffRow[] = []
  const blocks = new Map<string, DrawnBlock>()
  let columns = 0
  let highest = 0
  for (const [at, part] of parts.entries()) {
    if (part.kind === 'bar') {
      const next = parts[at + 1]
      rows.push({ key: part.key, row: barHtml(part, look.path, next?.kind === 'header' && headerHtml(next)) })
    } else if (part.kind === 'header') {
      // The bar of the lines that it hides has it, too.
      if (parts[at - 1]?.kind !== 'bar') rows.push({ key: `h:${part.hunk}`, row: headerHtml(part) })
    } else {
      const { oldNo = 0, newNo = 0 } = part.lines.at(-1)!
      highest = Math.max(highest, oldNo, newNo)
      let colours: Colours = [part.state, part.state]
      for (const block of cutBlocks(part, look)) {
        const key = rowKey(block.lines[0]!)
        const drawn = drawBlock({ ...block, colours }, look, last?.blocks.get(key))
        colours = drawn.end
        columns = Math.max(columns, drawn.columns)
        blocks.set(key, drawn)
        rows.push({ key, row: blockHtml(drawn), block: drawn })
      }
    }
  }
  return { rows, blocks, columns, digits: String(highest).length }
}

/** The element that a diff's rows lie in. */
export function bodyHtml({ columns, digits }: DiffBody, language: Language, rows?: readonly Html[]): Html {
  return html`<div class="dbody lang-${language}" style="--columns:${columns};--digits:${digits}">${rows}</div>`
}

/** The rows with all of their lines. */
export function wholeRows({ rows }: DiffBody): Html[] {
  return rows.map(({ row, block }) => (block ? blockHtml(block, block.content()) : row))
}

function blockHtml({ lines, hasCards }: DrawnBlock, content?: Html): Html {
  return html`<div class="rows${hasCards && ' cards'}" style="--rows:${lines.length}">${content}</div>`
}

/** A line with cards is a block of its own: the rows beside it keep a height that is known, so they can be left out. */
function* cutBlocks({ lines, hunk }: LinesPart, look: DiffLook): Generator<Omit<Block, 'colours'>> {
  const marks = changedRanges(lines)
  const extras = lines.map((line, at) => extrasOf(line, hunk, marks.get(at), look))
  const hasCards = (at: number) => Boolean(extras[at]?.above || extras[at]?.below)
  for (let from = 0, to = 0; from < lines.length; from = to) {
    to = from + 1
    // A new card moves no other block.
    while (to < lines.length && to % BLOCK > 0 && !hasCards(from) && !hasCards(to)) to++
    const own = extras.slice(from, to).flatMap((extra, at): [number, Extras][] => (extra ? [[at, extra]] : []))
    yield { lines: lines.slice(from, to), extras: new Map(own), top: from === 0 ? look.hunkTops.get(hunk) : undefined }
  }
}

function extrasOf(line: DiffLine, hunk: number, mark: Range | undefined, look: DiffLook): Extras | undefined {
  const classes = `${hunk < 0 ? ' ctx' : ''}${look.classOf?.(line, hunk) ?? ''}`
  const no = line.t === '-' ? 0 : line.newNo!
  const severity = look.severities.get(no)
  const above = look.above.get(no)
  const below = look.below.get(no)
  return mark || classes || severity || above || below ? { mark, classes, severity, above, below } : undefined
}

function drawBlock(block: Block, look: DiffLook, last: DrawnBlock | undefined): DrawnBlock {
  const { lines, extras, top } = block
  const stamp = stampOf(block)
  if (
    last?.stamp === stamp &&
    last.lines.length === lines.length &&
    lines.every((line, at) => isSame(line, last.lines[at]!))
  ) {
    return last
  }
  let [before, now] = block.colours
  let columns = 0
  for (const { t, text } of lines) {
    if (t !== '+') before = stateBehind(text, look.language, before)
    if (t !== '-') now = stateBehind(text, look.language, now)
    columns = Math.max(columns, columnsOf(text))
  }
  // Rows have one height, and cards have their own.
  const hasCards = Boolean(top) || [...extras.values()].some(({ above, below }) => above || below)
  // The block may be kept for long: it holds on to these three alone, and not to all that the look has of the file.
  const { path, language, isPeek } = look
  const content = () => linesHtml(block, { path, language, isPeek })
  return { lines, stamp, hasCards, content, columns, end: [before, now] }
}

function linesHtml(
  { lines, colours, extras, top }: Block,
  { path, language, isPeek }: Pick<DiffLook, 'path' | 'language' | 'isPeek'>,
): Html {
  let [before, now] = colours
  const rows = lines.map((line, at) => {
    // A carriage return would be drawn as a further line.
    const text = line.text.endsWith('\r') ? line.text.slice(0, -1) : line.text
    const { toks, st } = tokenizeLine(text, language, line.t === '-' ? before : now)
    if (line.t !== '+') before = st
    if (line.t !== '-') now = st
    const { above, below, ...own } = extras.get(at) ?? {}
    const code = renderTokens(toks.map(withoutSigns), own.mark)
    const row = (isPeek ? peekLineHtml : lineHtml)(line, path, code, own)
    return above || below ? html`${above}${row}${below}` : row
  })
  return html`${top}${rows}`
}

/** Operators and brackets have the colour of the row itself. That spares a large diff a third of its elements. */
function withoutSigns(token: Token): Token {
  return token.c === 'tk-o' || token.c === 'tk-x' ? { t: token.t, c: '' } : token
}

function stampOf({ colours, extras, top }: Block): string {
  let stamp = `${colours} ${top?.text}`
  for (const [at, { mark, severity, classes, above, below }] of extras) {
    stamp += `\n${at} ${mark} ${severity} ${classes} ${above?.text} ${below?.text}`
  }
  return stamp
}

/** Lines of a new analysis are other objects, but mostly read the same. */
function isSame(a: DiffLine, b: DiffLine): boolean {
  return a === b || (a.text === b.text && a.t === b.t && a.newNo === b.newNo && a.oldNo === b.oldNo)
}

/** Enough room for a text: tabs are up to 4 wide, and the letters of some scripts 2. */
function columnsOf(text: string): number {
  if (!/[^ -~]/.test(text)) return text.length
  const wide = text.match(/[\u1100-\ud7ff\ue000-\uffff]/g)?.length ?? 0
  return text.length + wide + 3 * (text.split('\t').length - 1)
}

const KINDS = { '+': ' a', '-': ' d', ' ': '' }

function lineHtml(line: DiffLine, path: string, code: Html, { classes, severity }: Extras): Html {
  const key = rowKey(line)
  if (line.t === '-') {
    return html`<div class="ln d${classes}" data-ck="${key}" data-line="${line.oldNo}" data-file="${path}"><i class="lp"></i><span class="no">${line.oldNo}</span><i class="idot"></i><i class="m">-</i><span class="c">${code}</span></div>`
  }
  const kind = `${KINDS[line.t]}${severity && severity !== 'info' ? ` iss-${severity}` : ''}`
  return html`<div class="ln${kind}${classes}" data-ck="${key}" data-line="${line.newNo}" data-file="${path}"><i class="lp"></i><span class="no" data-tip="Select · shift-click or drag for more" data-tip-delay="700">${line.newNo}${askButton(line.newNo)}</span><i class="idot">${severity && severityDot(severity)}</i><i class="m">${line.t.trim()}</i><span class="c">${code}</span></div>`
}

function peekLineHtml({ t, newNo }: DiffLine, path: string, code: Html, { classes }: Extras): Html {
  return html`<div class="ln${KINDS[t]}${classes}" data-line="${newNo}" data-file="${path}"><i class="lp"></i><span class="no">${newNo}</span><i class="idot"></i><i class="m">${t.trim()}</i><span class="c">${code}</span></div>`
}

function askButton(line: number | undefined): Html {
  return html`<button class="np" tabindex="-1" aria-label="Comment on line ${line}" data-tip="Ask about this line">+</button>`
}

function headerHtml({ text }: HeaderPart): Html {
  return html`<div class="hh" title="${text}">${text}</div>`
}

function barHtml({ key, buttons }: BarPart, path: string, header: Html | false): Html {
  return html`<div class="exp" data-ck="${key}">${buttons.map(({ label, title, lines }) =>
    lines
      ? html`<button data-exp="${lines.join('|')}" data-exp-file="${path}" title="${title}">${label}</button>`
      : html`<button data-showdel="${path}">${label}</button>`,
  )}${header}</div>`
}
