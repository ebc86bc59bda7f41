import { engineUrl } from '../../../common/engine-api.ts'
import type { ImpactUse } from '../../../common/records/findings.ts'
import type { EntryNode, FileNode, MapNode } from '../../../common/records/map.ts'
import { nodesById } from '../../core/change/change-index.ts'
import { calledEntry, impactSentence, impactSeverity, shortPath, unique } from '../../core/change/change-words.ts'
import { changeOpen } from '../../core/change/changes.ts'
import { oneAtATime } from '../../core/engine/one-at-a-time.ts'
import { openChange } from '../../core/engine/page-api.ts'
import { getJson } from '../../core/engine/requests.ts'
import { perChange } from '../../core/state/per-change.ts'
import { redraw } from '../../core/state/redraw.ts'
import { exportedPage, pageState } from '../../core/state/state.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { apiWord } from '../../kit/pieces/vocabulary.ts'
import { fetchLines } from '../../review/diff/more-lines.ts'
import { inlineMarkdown } from '../../review/embeds/agent-text.ts'
import { entryFile, selectedNode } from '../../review/model/selection.ts'
import { fileLines, whileOpen } from '../../review/model/worktree-files.ts'
import { lineCount, lineStartStates, renderTokens, type Token, tokenizeLine } from '../../text/highlight.ts'
import { highlightLanguage } from '../../text/languages.ts'
import { linesNaming, windowsAround } from './impact-places.ts'

const LINES_SHOWN = 5

const WHAT_HAPPENED = {
  changed: 'edited in',
  removed: 'removed from',
  params: 'parameters changed in',
} satisfies Record<ImpactUse['why'], string>

/** AI texts about the effects on unchanged files, by path. */
const told = perChange(() => ({ aiImpactLines: {} as Record<string, string> }))

/** Loads the AI texts about unchanged files of the open change. */
export async function loadImpacts(): Promise<void> {
  if (!exportedPage && changeOpen()) await load(pageState.openId!)
}

const load = oneAtATime(async (changeId) => {
  if (changeId !== pageState.openId) return
  // Without AI texts, the page shows sentences of its own.
  const reply = await whileOpen(changeId, getJson(engineUrl('GET /api/impacts', openChange()))).catch(() => undefined)
  if (!reply) return
  const { lines = {} } = reply
  const isNews = JSON.stringify(lines) !== JSON.stringify(told.aiImpactLines)
  told.aiImpactLines = lines
  if (!isNews) return
  redraw('strip')
  if (selectedNode()?.type === 'file') redraw('pane')
})

/** Returns a Markdown sentence about what the change means for an unchanged node. */
export function impactLine(node: MapNode): string {
  const impact = node.type === 'file' ? node.impact : undefined
  if (!impact) {
    const entry = calledEntry(node)
    return entry ? `Calls ${entryName(entry)}, which this change touches` : 'This change calls it; behaves as before'
  }
  if (impact.kind === 'unaffected') return `Imports ${shortPath(impact.uses)}, uses nothing that changed`
  const written = impact.kind === 'affected' && told.aiImpactLines[(node as FileNode).file]
  return written || impactSentence(impact)
}

function entryName({ api, root, label }: EntryNode): string {
  return api === 'http' ? `${root} ${label}` : label
}

/** Renders the Code tab of an unchanged file. */
export function renderImpactDetail(node: MapNode): Html {
  return node.type === 'file' ? detailHtml(node) : html``
}

function detailHtml(node: FileNode): Html {
  const { file, impact } = node
  const source = fileLines(file)
  if (!source && !exportedPage) fetchLines(file, { opened: true, route: 'source' })
  const symbols = impact?.symbols ?? []
  const calls = callsOf(node)
  const blocks = [
    ...unique(symbols.map(({ name }) => name)).map((name) => {
      const uses = symbols.filter((symbol) => symbol.name === name)
      return usesHtml(node, uses, source)
    }),
    ...calls.map((call) => callHtml(file, call, source)),
  ]
  const isSaid = !impact && blocks.length > 0
  const start = symbols[0]?.line ?? calls.find(({ at }) => at.length > 0)?.at[0] ?? 1
  return html`<div class="impact">${
    !isSaid && html`<p class="${impactSeverity(impact)}">${inlineMarkdown(impactLine(node))}</p>`
  }${blocks}${blocks.length === 0 && html`<p>Not changed in this diff.</p>`}${
    blocks.length > 0 &&
    source &&
    !exportedPage &&
    html`<button class="link whole" data-ipeek="${start}">Open the whole file</button>`
  }</div>`
}

interface EntryCall {
  entry: EntryNode
  /** The lines that call it, if they are known. */
  at: readonly number[]
}

function callsOf({ id }: FileNode): EntryCall[] {
  const { analysis } = pageState
  const nodes = nodesById(analysis!)
  return analysis!.edges.flatMap(({ from, to, at = [] }) => {
    const entry = from === id ? nodes.get(to) : undefined
    return entry?.type === 'entry' ? { entry, at } : []
  })
}

function usesHtml({ file, impact }: FileNode, uses: readonly ImpactUse[], source: Source): Html {
  const { name, why, code } = uses[0]!
  const shown = uses.slice(0, LINES_SHOWN)
  const hidden = uses.length - shown.length
  return html`<h4>${code.includes(`${name}(`) ? 'Calls' : 'Uses'} <code>${name}</code> · ${WHAT_HAPPENED[why]} ${fileLink(
    impact!.uses,
  )}</h4>${linePeekHtml({ file, source, name, uses: shown })}${hidden > 0 && html`<p class="n">+${hidden} more</p>`}`
}

function callHtml(file: string, { entry, at }: EntryCall, source: Source): Html {
  const { label, api, id } = entry
  const lines = at.length > 0 ? at : linesNaming(source ?? [], label, LINES_SHOWN)
  const changed = entryFile(entry)?.file
  const link = changed === undefined ? html`<button class="link" data-sel="${id}">Open ›</button>` : fileLink(changed)
  const uses = lines.slice(0, LINES_SHOWN).map((line) => ({ line }))
  return html`<h4>Calls <code>${entryName(entry)}</code> · ${apiWord(entry)} changed in ${link}</h4>${linePeekHtml({
    file,
    source,
    name: api ? '' : label,
    uses,
  })}`
}

function fileLink(path: string): Html {
  return html`<button class="link" data-impact-open="${path}" title="${path}">${shortPath(path)} ›</button>`
}

/** The lines of the file. Undefined until they are loaded. */
type Source = readonly string[] | undefined

interface LinePeek {
  file: string
  source: Source
  /** The name to highlight in marked lines. */
  name: string
  /** Until the file is loaded, only uses with `code` are shown. */
  uses: readonly { line: number; code?: string }[]
}

function linePeekHtml({ file, source, name, uses }: LinePeek): Html | false {
  const language = highlightLanguage(file)
  const row = (line: number, text: string, isMarked: boolean, state: Parameters<typeof tokenizeLine>[2] = null) => {
    const { toks } = tokenizeLine(text, language, state)
    return lineHtml(line, renderTokens(isMarked ? markName(toks, name) : toks), isMarked)
  }
  if (!source) {
    const known = uses.flatMap(({ line, code }) => (code === undefined ? [] : row(line, code, true)))
    return known.length > 0 && html`<div class="uses">${known}</div>`
  }
  const states = lineStartStates(source, language)
  const windows = windowsAround(
    uses.map(({ line }) => line),
    lineCount(source),
  )
  const blocks = windows.map(({ from, to, marks }, at) => {
    const lines = source.slice(from - 1, to).map((text, place) => {
      const line = from + place
      return row(line, text, marks.includes(line), states[line - 1])
    })
    return html`${at > 0 && html`<div class="gap">⋯</div>`}${lines}`
  })
  return blocks.length > 0 && html`<div class="uses">${blocks}</div>`
}

/** Highlights a name in the tokens. */
function markName(tokens: readonly Token[], name: string): readonly Token[] {
  if (!/^\w+$/.test(name)) return tokens
  const places = new RegExp(`\\b(${name})\\b`)
  return tokens.flatMap(({ t, c }) =>
    t.split(places).flatMap((part, at) => (part ? { t: part, c: at % 2 ? `${c} nm`.trim() : c } : [])),
  )
}

function lineHtml(line: number, code: Html, isMarked: boolean): Html {
  const cells = html`<span class="no">${line}</span><span class="c">${code}</span>`
  const look = `use${isMarked ? ' on' : ''}`
  if (exportedPage) return html`<div class="${look}">${cells}</div>`
  // The Tab key only stops at marked lines.
  return html`<button class="${look}" data-ipeek="${line}" tabindex="${!isMarked && '-1'}" data-tip="${isMarked && `Open the whole file at line ${line}`}" data-tip-delay="700">${cells}</button>`
}
