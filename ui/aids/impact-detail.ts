import type { ImpactUse } from '../../common/records/findings.ts'
import type { EntryNode, FileNode, MapNode } from '../../common/records/map.ts'
import { impactSentence, impactSeverity, shortPath, unique } from '../core/change-words.ts'
import { fill, offers, ports } from '../core/ports.ts'
import { exportedPage, pageState } from '../core/state.ts'
import { type Html, html } from '../kit/html.ts'
import { apiWord } from '../kit/vocabulary.ts'
import { plainText } from '../text/inline.ts'

const LINES_SHOWN = 5

const WHAT_HAPPENED = {
  changed: 'edited in',
  removed: 'removed from',
  params: 'parameters changed in',
} satisfies Record<ImpactUse['why'], string>

/** Fills the Code tab of unchanged files: what of the change they use, and on which lines. */
export function startImpactDetail(): void {
  fill('aids', { renderImpactDetail: (node) => (node.type === 'file' ? detailHtml(node) : html``) })
}

function detailHtml(node: FileNode): Html {
  const entries = calledEntries(node)
  const symbols = node.impact?.symbols ?? []
  const blocks = [
    ...unique(symbols.map(({ name }) => name)).map((name) => {
      const uses = symbols.filter((symbol) => symbol.name === name)
      return usesHtml(node, uses)
    }),
    ...entries.map(callHtml),
  ]
  const isSaid = !node.impact && blocks.length > 0
  return html`<div class="impact">${
    !isSaid && html`<p class="${impactSeverity(node.impact)}">${plainText(meaning(node))}</p>`
  }${blocks}${blocks.length === 0 && html`<p>Not changed in this diff.</p>`}</div>`
}

/** What the change means for a file, in a sentence in markdown. */
function meaning({ impact }: FileNode): string {
  if (!impact) return 'This change calls it; behaves as before'
  if (impact.kind === 'unaffected') return `Imports ${shortPath(impact.uses)}, uses nothing that changed`
  return impactSentence(impact)
}

function usesHtml({ file, impact }: FileNode, uses: readonly ImpactUse[]): Html {
  const { name, why, code } = uses[0]!
  const hidden = uses.length - LINES_SHOWN
  return html`<h4>${code.includes(`${name}(`) ? 'Calls' : 'Uses'} <code>${name}</code> · ${WHAT_HAPPENED[why]} ${fileLink(
    impact!.uses,
  )}</h4><div class="uses">${uses.slice(0, LINES_SHOWN).map((use) => lineHtml(file, use))}</div>${
    hidden > 0 && html`<p>+${hidden} more</p>`
  }`
}

function callHtml(entry: EntryNode): Html {
  const name = entry.api === 'http' ? `${entry.root} ${entry.label}` : entry.label
  return html`<h4>Calls <code>${name}</code> · ${apiWord(entry)} changed in ${fileLink(entry.file)}</h4>`
}

function fileLink(path: string): Html {
  return html`<button class="link" data-impact-open="${path}" title="${path}">${shortPath(path)} ›</button>`
}

function lineHtml(file: string, { line, code }: ImpactUse): Html {
  const { highlightLanguage, tokenizeLine, renderTokens } = ports.review
  const { toks } = tokenizeLine(code, highlightLanguage(file), null)
  const cells = html`<span class="no">${line}</span><span class="c">${renderTokens(toks)}</span>`
  return offers('review', 'drawPeek') && !exportedPage
    ? html`<button class="use" data-ipeek="${line}">${cells}</button>`
    : html`<div class="use">${cells}</div>`
}

function calledEntries({ id }: MapNode): EntryNode[] {
  const { edges, nodes } = pageState.A!
  const called = new Set(edges.flatMap(({ from, to }) => (from === id ? to : [])))
  return nodes.filter((node): node is EntryNode => node.type === 'entry' && called.has(node.id))
}
