import type { Analysis } from '../../../common/records/analysis.ts'
import type { DiffHunk, DiffLine } from '../../../common/records/diff.ts'
import { filesByPath } from '../../core/change/change-index.ts'
import { editedLines, movesSince } from '../../core/change/lines-now.ts'
import { changedOnly, reviewState } from '../../core/state/review-state.ts'
import { exportedPage, layoutState, pageState } from '../../core/state/state.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { fileName } from '../../kit/pieces/text.ts'
import { highlightLanguage, type Language } from '../../text/languages.ts'
import { renderPeek } from '../detail/peek-view.ts'
import { drawBody } from '../diff/blocks.ts'
import { markRows } from '../diff/cursor.ts'
import { bodyHtml, type DiffBody, diffBody, wholeRows } from '../diff/markup.ts'
import { fetchLines } from '../diff/more-lines.ts'
import { placeInSight, returnTo } from '../diff/place.ts'
import { diffParts, firstChange, lastShown, placeComments, rowKey, withLines } from '../diff/rows.ts'
import { sinceView } from '../diff/since.ts'
import { reachesGroups, reachesStripHtml } from '../flow/reaches.ts'
import { currentDiff } from '../model/scroll.ts'
import { codeFileOf, selectedNode } from '../model/selection.ts'
import { diffState, issuesState, nodeDetailState } from '../model/state.ts'
import { fileLines } from '../model/worktree-files.ts'
import { choosingAgent } from '../talk/sending/composer.ts'
import { upstairs } from '../upstairs.ts'
import { cardsAtLines, cardsOnTop, type Guides, guidesAtLines, linesWithCards } from './around-lines.ts'
import { renderAttentionBar } from './attention-bar.ts'

/** A file's diff, ready to be drawn. */
interface FileDiff {
  path: string
  analysis: Analysis
  /** The lines of the file that it was drawn with. */
  source?: readonly string[]
  language: Language
  top: Html
  body: DiffBody
  classes: string
  /** Where the cursor is until it is moved. */
  start?: string
}

const CUT = 'Too many changed lines to show them all · these are the first ones'

/** What the last Code tab showed. Most of it stays in the next one. */
let shown: FileDiff | undefined

/** What stood above its diff, and where the person was in it when that or the diff changed. */
let head = ''
let place: (NonNullable<ReturnType<typeof placeInSight>> & { key: string }) | undefined

/**
 * The Code tab of the selected node. Its diff is an empty element, since a large one takes long to compare as text:
 * `drawDiff` fills it. `stays` says that the same tab is on screen: then it keeps its place, whatever has changed.
 */
export function renderCodeTab(stays: boolean): Html {
  if (nodeDetailState.peek.length > 0) return renderPeek()
  const { analysis, target } = pageState
  const node = selectedNode()
  if (!analysis || !node) return html``
  const reaches = reachesStripHtml(reachesGroups(analysis, node, { changedOnly: changedOnly.on }), {
    open: issuesState.reachPop,
    canComment: !layoutState.composing && !target,
  })
  const path = codeFileOf(node)
  const isUnchanged = node.type === 'file' && node.status === 'context'
  if (path === undefined || isUnchanged) {
    return html`${reaches}${path !== undefined && cardsOfFile(path)}${upstairs.renderImpactDetail(node)}`
  }
  const { tabs, hunks } = sinceView(path, stays)
  const last = shown?.path === path ? shown : undefined
  const source = stays && last?.source ? editedLines(path, last.source, last.analysis, analysis) : undefined
  const diff = fileDiff(path, hunks, { body: last?.body, source })
  const above = html`${reaches}${renderAttentionBar(path)}${tabs}`
  if (typeof diff === 'string') {
    shown = undefined
    return html`${above}${cardsOfFile(path)}${noticeHtml(diff)}`
  }
  const start = `${above.text}${diff.top.text}`
  const isSame = start === head && last && hasSameRows(last.body, diff.body)
  const inSight = stays && last && !isSame ? placeInSight(last.body) : undefined
  place = inSight && { ...inSight, key: keyNow(inSight.line, last!) }
  head = start
  shown = diff
  return html`${above}${diffHtml(diff)}`
}

/** The key that a line of the last drawing has by now. */
function keyNow(line: DiffLine, { path, analysis }: FileDiff): string {
  const { newNo } = line
  return newNo ? `l:${movesSince(analysis, pageState.analysis!).follow(path, newNo)}` : rowKey(line)
}

function hasSameRows({ rows }: DiffBody, { rows: next }: DiffBody): boolean {
  const isSame = ({ row, block }: DiffBody['rows'][number], at: number) =>
    block === next[at]!.block && row.text === next[at]!.row.text
  return rows.length === next.length && rows.every(isSame)
}

/** Brings the rows of the pane's diff up to date. Call it after each drawing of the pane. */
export function drawDiff(): void {
  const diff = currentDiff()
  if (!diff || !shown || diff.dataset.diff !== shown.path) return
  drawBody(diff.firstElementChild!, shown.body)
  markRows(diff, shown.start)
  if (place) returnTo(place, place.key)
  place = undefined
}

/** A file's whole diff as markup; with hunks, those in place of the file's own. */
export function renderFileDiff(path: string, since?: readonly DiffHunk[]): Html {
  const diff = fileDiff(path, since)
  if (typeof diff === 'string') return noticeHtml(diff)
  return diffHtml(diff, wholeRows(diff.body))
}

const commentsOn = (path: string) => pageState.comments.filter((comment) => comment.target.file === path)

/** What stands above the text of a file without lines: there all of it is about the file as a whole. */
function cardsOfFile(path: string): Html {
  return cardsOnTop(path, { under: new Map(), outdated: [], loose: commentsOn(path) }, () => false)
}

function noticeHtml(text: string): Html {
  return html`<p class="empty">${text}</p>`
}

function diffHtml({ path, language, top, body, classes }: FileDiff, rows?: readonly Html[]): Html {
  const name = fileName(path)
  return html`${top}<div class="diff${classes}" tabindex="0" role="group" aria-label="Diff of ${name}" data-diff="${path}">${bodyHtml(body, language, rows)}</div>`
}

/** A sentence for a file without anything to draw. */
function fileDiff(path: string, since?: readonly DiffHunk[], last?: Partial<FileDiff>): FileDiff | string {
  const { analysis } = pageState
  const known = analysis && filesByPath(analysis).get(path)
  if (!known) return 'This file is unchanged in the diff.'
  const file = since ? { ...known, hunks: withLines(since, linesWithCards(path), known.hunks) } : known
  const { status, hunks } = file
  if (hunks.length === 0) {
    if (status === 'renamed') return 'Renamed · no content changes'
    if (file.cut) return 'Too large to show, or not readable'
    return file.binary || file.added + file.removed > 0 ? 'Binary file · not shown' : 'No content changes'
  }
  const language = highlightLanguage(path)
  const loaded = fileLines(path)
  // A new analysis shows the lines of the last one until it has its own.
  const source = loaded ?? last?.source
  const opened = diffState.shownLines.get(path) ?? new Set()
  const expandable = !exportedPage && !since && status !== 'deleted' && status !== 'added'
  if (expandable && !loaded) fetchLines(path, { opened: opened.size > 0 })
  const deletedWhole = diffState.shownDeletedFiles.has(path)
  const parts = diffParts(file, language, { expandable, source, opened, deletedWhole })
  const comments = placeComments(commentsOn(path), parts, source)
  const selection = !since && reviewState.lineSel?.file === path ? reviewState.lineSel : null
  const guides: Guides = since ? { above: new Map(), hunkTops: new Map() } : guidesAtLines(path, hunks)
  const chipAt = selection ? lastShown(parts, selection) : undefined
  const look = { path, language, ...cardsAtLines(path, comments.under, chipAt), ...guides }
  return {
    path,
    analysis,
    source,
    language,
    top: html`${file.cut && !since && noticeHtml(CUT)}${cardsOnTop(path, comments, (line) => lastShown(parts, { from: line, to: line }) === line)}`,
    body: diffBody(parts, look, last?.body),
    classes: `${guides.classOf ? ' touring' : ''}${selection ? ' selecting' : ''}${choosingAgent() ? ' choosing' : ''}`,
    start: firstChange(hunks),
  }
}
