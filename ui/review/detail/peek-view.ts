import type { DiffLine } from '../../../common/records/diff.ts'
import { filesByPath, nodesById } from '../../core/change/change-index.ts'
import { pageState } from '../../core/state/state.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { keysText } from '../../kit/pieces/keys.ts'
import { fileName } from '../../kit/pieces/text.ts'
import { lineCount } from '../../text/highlight.ts'
import { highlightLanguage } from '../../text/languages.ts'
import { drawBody, rowOf } from '../diff/blocks.ts'
import { bodyHtml, type DiffBody, diffBody } from '../diff/markup.ts'
import { fetchLines } from '../diff/more-lines.ts'
import { addedLines } from '../flow/analysis-index.ts'
import { selectedNode } from '../model/selection.ts'
import { nodeDetailState, type PeekEntry } from '../model/state.ts'
import { fileLines } from '../model/worktree-files.ts'
import { foldHtml } from '../parts/folds.ts'
import { peekElement } from './peek.ts'

/** The source file on screen. `el` is the element that was already scrolled to the line. */
let shown: { entry: PeekEntry; body: DiffBody; el?: HTMLElement } | undefined

/** Renders the source file that was opened last. `drawPeek` fills in its lines. */
export function renderPeek(): Html {
  const { peek } = nodeDetailState
  const entry = peek.at(-1)!
  const { file } = entry
  const loaded = fileLines(file)
  if (loaded) entry.lines = loaded
  else fetchLines(file, { opened: true, route: 'source' })
  const body = bodyOf(entry)
  shown = { entry, body, el: shown?.entry === entry ? shown.el : undefined }
  const name = fileName(file)
  return html`${barHtml(entry, peek.at(-2)?.name ?? selectedNode()?.label)}${othersHtml(entry)}<div class="diff peek" tabindex="0" role="group" aria-label="${name}" data-peek="${file}">${bodyHtml(body, highlightLanguage(file))}</div>`
}

/** Updates the lines of the source file. Call this after each redraw of the pane. */
export function drawPeek(): void {
  const el = peekElement()
  if (!el || !shown) return
  const body = el.firstElementChild!
  drawBody(body, shown.body)
  if (shown.el === el) return
  shown.el = el
  const row = rowOf(body, `l:${shown.entry.line}`)
  if (row) el.scrollTop += row.getBoundingClientRect().top - el.getBoundingClientRect().top - el.clientHeight / 3
}

function bodyOf({ file, line, lines }: PeekEntry): DiffBody {
  const last = shown?.entry.file === file ? shown.body : undefined
  const added = new Set(
    pageState.analysis &&
      addedLines(pageState.analysis)
        .get(file)
        ?.map(({ newNo }) => newNo),
  )
  const rows = lines.slice(0, lineCount(lines)).map((text, at): DiffLine => {
    return { t: added.has(at + 1) ? '+' : ' ', text, newNo: at + 1 }
  })
  const none = new Map<number, never>()
  const look = { path: file, language: highlightLanguage(file), severities: none, above: none, below: none }
  return diffBody(
    [{ kind: 'lines', lines: rows, state: null, hunk: 0 }],
    { ...look, hunkTops: none, classOf: ({ newNo }) => (newNo === line ? ' target' : ''), isPeek: true },
    last,
  )
}

function barHtml({ file, line, name }: PeekEntry, before: string | undefined): Html {
  const { analysis } = pageState
  const isOnMap = analysis && nodesById(analysis).has(`file:${file}`)
  const isChanged = analysis && filesByPath(analysis).has(file)
  const title = `Back (Esc, ${keysText('⌘[')} or ${keysText('⌥←')})`
  return html`<div class="peekbar"><button id="peekBack" class="btn" title="${title}">← <span class="cut">${before}</span></button><span class="cut"><b>${name}</b> · ${fileName(file)}:${line}</span></div><p class="peekpath"><span class="rcd"><bdi>${file}</bdi></span>${
    isChanged && html`<span>changed in this diff</span>`
  }${isOnMap && html`<button id="peekMap" class="link">Show on map</button>`}</p>`
}

function othersHtml({ name, others }: PeekEntry): Html | false {
  const rows = others.map(({ file, line }) => {
    const own = fileName(file)
    return html`<button class="hrow" data-other="${file}|${line}" title="${file}:${line}"><span class="name">${own}:${line}</span><span class="end cut">${file.slice(0, -own.length - 1)}</span></button>`
  })
  const title = html`Other matches <span class="n">${others.length}</span>`
  return others.length > 0 && foldHtml({ key: `matches of ${name}`, title, body: html`${rows}` })
}
