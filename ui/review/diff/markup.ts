import type { DiffLine } from '../../../common/records/diff.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { type Severity, severityDot } from '../../kit/pieces/icons.ts'
import { type LineState, renderTokens, stateBehind, type Token, tokenizeLine } from '../../text/highlight.ts'
import type { Language } from '../../text/languages.ts'
import { LONGEST_LINE } from '../../text/long-lines.ts'
import { changedRanges, type Range, withoutReturn } from '../../text/word-marks.ts'
import { changedEnds } from './line-ends.ts'
import type { BarPart, DiffPart, HeaderPart, LinesPart } from './records.ts'
import { rowKey } from './rows.ts'

/** Rows per block. The browser lays out a block only when it is visible. */
const BLOCK = 50

/** The width of the label for a line's ending, in characters. */
const END_COLUMNS = 16

export interface DiffLook {
  path: string
  language: Language
  /** By new line number. */
  severities: ReadonlyMap<number, Severity>
  above: ReadonlyMap<number, Html>
  below: ReadonlyMap<number, Html>
  /** Shown above the rows of a hunk. By the hunk's index. */
  hunkTops: ReadonlyMap<number, Html>
  /** Returns additional classes of a row, each after a space. */
  classOf?: (line: DiffLine, hunk: number) => string
  /** The file is shown as source, so its lines can't be selected. */
  isPeek?: true
}

/** A rendered diff. Each row is one element: a bar, a header or a block of lines. */
export interface DiffBody {
  rows: readonly DiffRow[]
  blocks: ReadonlyMap<string, DrawnBlock>
  /** The widths of the longest line and of the highest line number, in characters. */
  columns: number
  digits: number
}

interface DiffRow {
  key: string
  row: Html
  /** The lines of a block. `row` has only its empty element. */
  block?: DrawnBlock
}

interface Block {
  lines: readonly DiffLine[]
  colors: Colors
  /** By index in `lines`. Most lines have none. */
  extras: ReadonlyMap<number, Extras>
  top?: Html
}

/** A rendered block. The next rendering reuses it if nothing has changed. */
export interface DrawnBlock {
  lines: readonly DiffLine[]
  /** Everything else that the markup depends on. */
  stamp: string
  /** Whether it contains more than lines. */
  hasCards: boolean
  /** Renders the lines with syntax highlighting, which is slow for a large file. */
  content: () => Html
  columns: number
  /** The highlighter's states after the last line. */
  end: Colors
}

/** The highlighter's states in the old and in the new version of the file. */
type Colors = readonly [before: LineState, now: LineState]

interface Extras {
  mark?: Range
  /** How the line ends, if the change replaced only that. */
  end?: string
  severity?: Severity
  classes?: string
  above?: Html
  below?: Html
}

/** Renders the parts of a diff. `last` is the previous result for the same file. */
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
      // A bar above already contains the header.
      if (parts[at - 1]?.kind !== 'bar') rows.push({ key: `h:${part.hunk}`, row: headerHtml(part) })
    } else {
      const { oldNo = 0, newNo = 0 } = part.lines.at(-1)!
      highest = Math.max(highest, oldNo, newNo)
      let colors: Colors = [part.state, part.state]
      for (const block of cutBlocks(part, look)) {
        const key = rowKey(block.lines[0]!)
        const drawn = drawBlock({ ...block, colors }, look, last?.blocks.get(key))
        colors = drawn.end
        columns = Math.max(columns, drawn.columns)
        blocks.set(key, drawn)
        rows.push({ key, row: blockHtml(drawn), block: drawn })
      }
    }
  }
  return { rows, blocks, columns, digits: String(highest).length }
}

export function bodyHtml({ columns, digits }: DiffBody, language: Language, rows?: readonly Html[]): Html {
  return html`<div class="dbody lang-${language}" style="--columns:${columns};--digits:${digits}">${rows}</div>`
}

/** Returns all rows, including the lines of blocks. */
export function wholeRows({ rows }: DiffBody): Html[] {
  return rows.map(({ row, block }) => (block ? blockHtml(block, block.content()) : row))
}

function blockHtml({ lines, hasCards }: DrawnBlock, content?: Html): Html {
  return html`<div class="rows${hasCards && ' cards'}" style="--rows:${lines.length}">${content}</div>`
}

/**
 * Splits lines into blocks. A line with cards gets its own block, so that the height of all others is known before they
 * are drawn.
 */
function* cutBlocks({ lines, hunk }: LinesPart, look: DiffLook): Generator<Omit<Block, 'colors'>> {
  const marks = changedRanges(lines)
  const ends = changedEnds(lines)
  const extras = lines.map((line, at) => extrasOf(line, hunk, { mark: marks.get(at), end: ends.get(at) }, look))
  const hasCards = (at: number) => Boolean(extras[at]?.above || extras[at]?.below)
  for (let from = 0, to = 0; from < lines.length; from = to) {
    to = from + 1
    // Cut at fixed positions, so that a new card doesn't move other blocks.
    while (to < lines.length && to % BLOCK > 0 && !hasCards(from) && !hasCards(to)) to++
    const own = extras.slice(from, to).flatMap((extra, at): [number, Extras][] => (extra ? [[at, extra]] : []))
    yield { lines: lines.slice(from, to), extras: new Map(own), top: from === 0 ? look.hunkTops.get(hunk) : undefined }
  }
}

function extrasOf(
  line: DiffLine,
  hunk: number,
  edit: Pick<Extras, 'mark' | 'end'>,
  look: DiffLook,
): Extras | undefined {
  const classes = `${hunk < 0 ? ' ctx' : ''}${look.classOf?.(line, hunk) ?? ''}`
  const no = line.t === '-' ? 0 : line.newNo!
  const severity = look.severities.get(no)
  const above = look.above.get(no)
  const below = look.below.get(no)
  const isPlain = !(edit.mark || edit.end || classes || severity || above || below)
  return isPlain ? undefined : { ...edit, classes, severity, above, below }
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
  let [before, now] = block.colors
  let columns = 0
  for (const [at, { t, text }] of lines.entries()) {
    if (t !== '+') before = stateBehind(text, look.language, before)
    if (t !== '-') now = stateBehind(text, look.language, now)
    columns = Math.max(columns, columnsOf(text) + (extras.get(at)?.end ? END_COLUMNS : 0))
  }
  // The height of a block is only known if it has nothing but lines.
  const hasCards = Boolean(top) || [...extras.values()].some(({ above, below }) => above || below)
  // Don't capture `look`: the block may be cached for long, and `look` refers to much more than this.
  const { path, language, isPeek } = look
  const content = () => linesHtml(block, { path, language, isPeek })
  return { lines, stamp, hasCards, content, columns, end: [before, now] }
}

function linesHtml(
  { lines, colors, extras, top }: Block,
  { path, language, isPeek }: Pick<DiffLook, 'path' | 'language' | 'isPeek'>,
): Html {
  let [before, now] = colors
  const rows = lines.map((line, at) => {
    const { toks, st } = tokenizeLine(withoutReturn(line.text), language, line.t === '-' ? before : now)
    if (line.t !== '+') before = st
    if (line.t !== '-') now = st
    const { above, below, ...own } = extras.get(at) ?? {}
    const code = renderTokens(toks.map(withoutSigns), own.mark)
    const row = (isPeek ? peekLineHtml : lineHtml)(line, path, code, own)
    return above || below ? html`${above}${row}${below}` : row
  })
  return html`${top}${rows}`
}

/**
 * Leaves operators and brackets without an element of their own, which saves a third of the elements in a large diff.
 */
function withoutSigns(token: Token): Token {
  return token.c === 'tk-o' || token.c === 'tk-x' ? { t: token.t, c: '' } : token
}

function stampOf({ colors, extras, top }: Block): string {
  let stamp = `${colors} ${top?.text}`
  for (const [at, { mark, end, severity, classes, above, below }] of extras) {
    stamp += `\n${at} ${mark} ${end} ${severity} ${classes} ${above?.text} ${below?.text}`
  }
  return stamp
}

/** Compares by value, because each analysis creates new objects. */
function isSame(a: DiffLine, b: DiffLine): boolean {
  return a === b || (a.text === b.text && a.t === b.t && a.newNo === b.newNo && a.oldNo === b.oldNo)
}

/** The width of the note about the rest of a long line, in characters. */
const REST_COLUMNS = 40

/** Returns the maximum width of a line in characters. Tabs take up to 4, and the letters of some scripts 2. */
function columnsOf(text: string): number {
  if (text.length > LONGEST_LINE) return columnsOf(text.slice(0, LONGEST_LINE)) + REST_COLUMNS
  if (!/[^ -~]/.test(text)) return text.length
  const wide = text.match(/[\u1100-\ud7ff\ue000-\uffff]/g)?.length ?? 0
  return text.length + wide + 3 * (text.split('\t').length - 1)
}

const KINDS = { '+': ' a', '-': ' d', ' ': '' }

function lineHtml(line: DiffLine, path: string, code: Html, { classes, severity, end }: Extras): Html {
  const key = rowKey(line)
  if (line.t === '-') {
    return html`<div class="ln d${classes}" data-ck="${key}" data-line="${line.oldNo}" data-file="${path}"><i class="lp"></i><span class="no">${line.oldNo}</span><i class="idot"></i><i class="m">-</i><span class="c" data-end="${end}">${code}</span></div>`
  }
  const kind = `${KINDS[line.t]}${severity && severity !== 'info' ? ` iss-${severity}` : ''}`
  return html`<div class="ln${kind}${classes}" data-ck="${key}" data-line="${line.newNo}" data-file="${path}"><i class="lp"></i><span class="no" data-tip="Select · shift-click or drag for more" data-tip-delay="700">${line.newNo}${askButton(line.newNo)}</span><i class="idot">${severity && severityDot(severity)}</i><i class="m">${line.t.trim()}</i><span class="c" data-end="${end}">${code}</span></div>`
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
