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
import { fileNote, noLinesNote } from '../diff/file-notes.ts'
import { endsNote } from '../diff/line-ends.ts'
import { bodyHtml, type DiffBody, diffBody, wholeRows } from '../diff/markup.ts'
import { fetchLines } from '../diff/more-lines.ts'
import { placeInSight, returnTo } from '../diff/place.ts'
import { diffParts, firstChange, lastShown, placeComments, rowKey, withLines } from '../diff/rows.ts'
import { sinceView } from '../diff/since.ts'
import { reachesGroups, reachesStripHtml } from '../flow/reaches.ts'
import { higherLayers } from '../higher-layers.ts'
import { currentDiff } from '../model/scroll.ts'
import { codeFileOf, selectedNode } from '../model/selection.ts'
import { diffState, issuesState, nodeDetailState } from '../model/state.ts'
import { fileLines } from '../model/worktree-files.ts'
import { choosingAgent } from '../talk/sending/composer.ts'
import { cardsAtLines, cardsOnTop, type Guides, guidesAtLines, linesWithCards } from './around-lines.ts'
import { renderAttentionBar } from './attention-bar.ts'

interface FileDiff {
  path: string
  analysis: Analysis
  /** All lines of the file. Undefined until they are loaded. */
  source?: readonly string[]
  language: Language
  top: Html
  body: DiffBody
  classes: string
  /** The key of the row with the cursor, until the user moves it. */
  start?: string
}

/** The last diff of the Code tab. The next one reuses its unchanged rows. */
let shown: FileDiff | undefined

/** The markup above that diff. When it or the diff changes, `place` is the visible row that has to stay in place. */
let head = ''
let place: (NonNullable<ReturnType<typeof placeInSight>> & { key: string }) | undefined

/**
 * Renders the Code tab of the selected node. `drawDiff` fills in the diff's rows, because comparing a large diff as
 * text is slow. `stays` means that the same tab is already on screen, so it keeps its scroll position.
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
    return html`${reaches}${path !== undefined && cardsOfFile(path)}${higherLayers.renderImpactDetail(node)}`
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

/** Returns the current row key of a line in the last diff. */
function keyNow(line: DiffLine, { path, analysis }: FileDiff): string {
  const { newNo } = line
  return newNo ? `l:${movesSince(analysis, pageState.analysis!).follow(path, newNo)}` : rowKey(line)
}

function hasSameRows({ rows }: DiffBody, { rows: next }: DiffBody): boolean {
  const isSame = ({ row, block }: DiffBody['rows'][number], at: number) =>
    block === next[at]!.block && row.text === next[at]!.row.text
  return rows.length === next.length && rows.every(isSame)
}

/** Updates the rows of the diff. Call this after each redraw of the pane. */
export function drawDiff(): void {
  const diff = currentDiff()
  if (!diff || !shown || diff.dataset.diff !== shown.path) return
  drawBody(diff.firstElementChild!, shown.body)
  markRows(diff, shown.start)
  if (place) returnTo(place, place.key)
  place = undefined
}

/** `since` replaces the file's own hunks. */
export function renderFileDiff(path: string, since?: readonly DiffHunk[]): Html {
  const diff = fileDiff(path, since)
  if (typeof diff === 'string') return noticeHtml(diff)
  return diffHtml(diff, wholeRows(diff.body))
}

const commentsOn = (path: string) => pageState.comments.filter((comment) => comment.target.file === path)

/** Returns all cards of a file that is shown without a diff. */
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

/** Returns a message for the user if there are no lines to show. */
function fileDiff(path: string, since?: readonly DiffHunk[], last?: Partial<FileDiff>): FileDiff | string {
  const { analysis } = pageState
  const known = analysis && filesByPath(analysis).get(path)
  if (!known) return 'This file is unchanged in the diff.'
  const file = since ? { ...known, hunks: withLines(since, linesWithCards(path), known.hunks) } : known
  const { status, hunks } = file
  if (hunks.length === 0) return noLinesNote(file)
  const language = highlightLanguage(file.link ? '' : path)
  const loaded = fileLines(path)
  // Use the previous lines until the new ones are loaded.
  const source = loaded ?? last?.source
  const opened = diffState.shownLines.get(path) ?? new Set()
  // A link has no other lines. Those of its target belong to another file.
  const expandable = !exportedPage && !since && !file.link && status !== 'deleted' && status !== 'added'
  if (expandable && !loaded) fetchLines(path, { opened: opened.size > 0 })
  const deletedWhole = diffState.shownDeletedFiles.has(path)
  const parts = diffParts(file, language, { expandable, source, opened, deletedWhole })
  const comments = placeComments(commentsOn(path), parts, source)
  const selection = !since && reviewState.lineSel?.file === path ? reviewState.lineSel : null
  const guides: Guides = since ? { above: new Map(), hunkTops: new Map() } : guidesAtLines(path, hunks)
  const chipAt = selection ? lastShown(parts, selection) : undefined
  const note = since ? endsNote(hunks) : fileNote(file)
  const look = { path, language, ...cardsAtLines(path, comments.under, chipAt), ...guides }
  return {
    path,
    analysis,
    source,
    language,
    top: html`${note && noticeHtml(note)}${cardsOnTop(path, comments, (line) => lastShown(parts, { from: line, to: line }) === line)}`,
    body: diffBody(parts, look, last?.body),
    classes: `${guides.classOf ? ' touring' : ''}${selection ? ' selecting' : ''}${choosingAgent() ? ' choosing' : ''}`,
    start: firstChange(hunks),
  }
}
