import type { Analysis } from '../../../common/records/analysis.ts'
import type { DiffHunk, DiffLine } from '../../../common/records/diff.ts'
import type { MapNode } from '../../../common/records/map.ts'
import { filesByPath, nodesById } from '../../core/change/change-index.ts'
import { unique } from '../../core/change/change-words.ts'
import { pageState } from '../../core/state/state.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { fileName } from '../../kit/pieces/text.ts'
import { type LineState, renderTokens, tokenizeLine } from '../../text/highlight.ts'
import { highlightLanguage } from '../../text/languages.ts'
import { edgesIn } from '../flow/analysis-index.ts'
import { selectedNode } from '../model/selection.ts'

/** Indexes of the first and the last line of a range. */
interface Piece {
  from: number
  to: number
}

/** Renders the statements in the change's migrations that affect the selected table. */
export function renderSchemaTab(): Html {
  const { analysis } = pageState
  const node = selectedNode()
  if (!analysis || !node) return html``
  const pieces = schemaFiles(analysis, node).flatMap((path) =>
    (filesByPath(analysis).get(path)?.hunks ?? []).flatMap((hunk) => piecesHtml(path, hunk, node.label)),
  )
  return pieces.length > 0 ? html`${pieces}` : html`<p class="empty">No migration in this change touches it.</p>`
}

function schemaFiles(analysis: Analysis, { id }: MapNode): string[] {
  const edges = (edgesIn(analysis).get(id) ?? []).map((at) => analysis.edges[at]!)
  const nodes = edges.filter(({ kind }) => kind === 'schema').map(({ from }) => nodesById(analysis).get(from))
  return unique(nodes.flatMap((node) => (node && node.type !== 'sink' ? node.file : [])))
}

/** Finds the statements that name a table, and merges adjacent ones. */
export function piecesNaming(lines: readonly string[], name: string): Piece[] {
  const word = name.replace(/\W/g, '')
  if (!word) return []
  const names = new RegExp(`\\b${word}\\b`, 'i')
  const pieces: Piece[] = []
  for (const { from, to } of statements(lines)) {
    if (!lines.slice(from, to + 1).some((line) => names.test(line))) continue
    const last = pieces.at(-1)
    if (last && from <= last.to + 1) last.to = to
    else pieces.push({ from, to })
  }
  return pieces
}

/** A statement ends with a semicolon or before an empty line. */
function* statements(lines: readonly string[]): Generator<Piece> {
  let from = -1
  for (const [at, line] of lines.entries()) {
    const text = line.trim()
    if (text && from < 0) from = at
    if (from < 0 || (text && !text.endsWith(';'))) continue
    yield { from, to: text ? at : at - 1 }
    from = -1
  }
  if (from >= 0) yield { from, to: lines.length - 1 }
}

function piecesHtml(path: string, { lines, newStart }: DiffHunk, table: string): Html[] {
  const pieces = piecesNaming(
    lines.map((line) => line.text),
    table,
  )
  if (pieces.length === 0) return []
  const language = highlightLanguage(path)
  let state: LineState = null
  const rows = lines.map((line) => {
    const { toks, st } = tokenizeLine(line.text, language, state)
    state = st
    return rowHtml(line, renderTokens(toks))
  })
  return pieces.map(({ from, to }) => {
    const { newNo, oldNo } = lines[from]!
    const at = newNo ?? oldNo ?? newStart
    return html`<div class="schema"><button class="loc" data-file="${path}" data-line="${at}" title="${path}">${fileName(path)}:${at}</button><div class="diff"><div class="dbody lang-${language}">${rows.slice(from, to + 1)}</div></div></div>`
  })
}

function rowHtml({ t, newNo, oldNo }: DiffLine, code: Html): Html {
  const kind = { '+': ' a', '-': ' d', ' ': '' }[t]
  return html`<div class="ln${kind}"><span class="no">${newNo ?? oldNo}</span><i class="m">${t.trim()}</i><span class="c">${code}</span></div>`
}
