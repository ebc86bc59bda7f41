import type { Analysis } from '../../../common/records/analysis.ts'
import type { MapNode } from '../../../common/records/map.ts'
import type { WorkItem } from '../../../common/records/work.ts'
import { filesByPath } from '../../core/change/change-index.ts'
import { pendingFiles } from '../../core/change/change-words.ts'
import { changeTitle } from '../../core/change/changes.ts'
import { isOpen } from '../../core/layers/layers.ts'
import { type FileGroup, wideMode } from '../../core/state/review-state.ts'
import { exportedPage, pageState } from '../../core/state/state.ts'
import { viewedState } from '../../core/viewed.ts'
import { type Html, html, type Piece } from '../../kit/markup/html.ts'
import { icons, severityDot } from '../../kit/pieces/icons.ts'
import { keysHtml } from '../../kit/pieces/keys.ts'
import { DOT_SEP, lineCountsHtml } from '../../kit/pieces/sections.ts'
import { capitalize, plural } from '../../kit/pieces/text.ts'
import { sinkLabels } from '../../kit/pieces/vocabulary.ts'
import type { Issue } from '../issues/issue.ts'
import { issueTitle } from '../issues/words.ts'
import { changedFileOf } from '../model/selection.ts'
import { flowTree } from '../model/state.ts'
import { nodeGlyph } from '../parts/routes.ts'
import { nodeMenu } from './popovers.ts'

function closeButton(id: string, tip: string): Html {
  return html`<button id="${id}" class="ibtn" aria-label="${tip}" data-tip="${tip}" data-key="Esc">${icons.close}</button>`
}

/** The name, and the actions on its right. In full screen, the tabs are between them. */
function topHtml(name: Html, actions: Piece): Html {
  return html`<div class="ptop"><div class="pname">${name}</div><div class="pacts">${actions}</div></div>`
}

export function changeHeadHtml(change: WorkItem, analysis: Analysis): Html {
  const title = changeTitle(change)
  const { linesAdded, linesRemoved } = analysis.summary
  const tip = change.pr?.title || change.review?.title || change.branch
  const top = topHtml(html`<b class="title cut" title="${tip}">${title}</b>`, wideMode.on && fullScreenButton())
  return html`${top}<div class="psub"><h2>Change overview</h2><span class="lines">${lineCountsHtml({ added: linesAdded, removed: linesRemoved })}</span></div>`
}

export function issueHeadHtml(issue: Issue): Html {
  const title = issueTitle(issue)
  const name = html`${severityDot(issue.sev)}<h2 class="title cut" title="${title}">${title}</h2><span class="n">${plural(issue.locations.length, 'place')}</span>`
  return topHtml(name, closeButton('closeIssue', 'Back'))
}

export function groupHeadHtml({ text, files }: FileGroup): Html {
  const name = html`${icons.flow}<h2 class="title cut" title="${text}">${text}</h2><span class="n">${plural(files.length, 'file')}</span>`
  return topHtml(name, closeButton('closeGroup', 'Back'))
}

export function trayHeadHtml(title: string, count: number): Html {
  return topHtml(html`<h2 class="title cut">${title}</h2><span class="n">${count > 0 && count}</span>`, false)
}

export function nodeHeadHtml(node: MapNode): Html {
  const file = node.type === 'sink' ? undefined : node.file
  const changed = changedFileOf(node)
  const canOpen = file !== undefined && !exportedPage
  const onFlow = pageState.tab === 'flow'
  const name = html`${nodeGlyph(node)}<h2 class="name cut" data-full="${node.label}" title="${file ?? node.label}">${node.label}</h2>`
  const actions = html`${changed && viewedToggle(changed)}${
    (canOpen || onFlow) &&
    html`<button id="nodeMenu" class="ibtn" aria-label="More" aria-expanded="${String(isOpen(nodeMenu))}">${icons.dots}</button>`
  }${fullScreenButton()}${closeButton('closeSel', 'Step back')}`
  return html`${topHtml(name, actions)}${secondLine(node)}${isOpen(nodeMenu) && (canOpen || onFlow) && menuHtml(canOpen, onFlow)}`
}

function fullScreenButton(): Html {
  const words = fullScreenWords()
  return html`<button id="fullToggle" class="ibtn" aria-label="${words}" data-tip="${words}" data-key="⌘\\" aria-pressed="${String(wideMode.on)}">${
    wideMode.on ? icons.minimize : icons.maximize
  }</button>`
}

function fullScreenWords(): string {
  return wideMode.on ? 'Exit full screen' : 'Full screen'
}

function viewedToggle(path: string): Html {
  const state = viewedState(path)
  const on = state === 'viewed'
  const tip = state === 'changed' ? 'Changed since you viewed it' : 'Viewed'
  return html`<button id="viewedToggle" class="ibtn vtoggle${on && ' on'}" aria-label="Viewed" aria-pressed="${String(on)}" data-tip="${tip}" data-key="v"><span class="box">${on && icons.check}${state === 'changed' && '◌'}</span></button>`
}

function menuHtml(canOpen: boolean, onFlow: boolean): Html {
  return html`<div id="nodeMenuList" class="menu" role="menu">${
    canOpen &&
    html`<button id="nmEditor" role="menuitem">Open in editor${keysHtml('⌘O')}</button><button id="nmCopy" role="menuitem">Copy path${keysHtml('⌥⌘C')}</button><button id="nmWide" role="menuitem">${fullScreenWords()}${keysHtml('⌘\\')}</button>`
  }${canOpen && onFlow && html`<hr>`}${
    onFlow &&
    html`<button id="nmTree" role="menuitemcheckbox" aria-checked="${String(flowTree.on)}">Show as tree<span class="end">${flowTree.on && '✓'}</span></button>`
  }</div>`
}

function secondLine(node: MapNode): Html {
  const words = [roleOf(node), stateOf(node)].filter(Boolean).join(' · ')
  const pending =
    node.type === 'file' &&
    pendingFiles().has(node.file) &&
    html`<span class="pending" title="This shows the file as of the last analysis; the new version replaces it when the analysis lands">edited since this analysis</span>`
  const counts =
    node.type === 'file' && node.status !== 'context' && html`<span class="lines">${lineCountsHtml(node)}</span>`
  const facts = [words && html`<span>${words}</span>`, placeHtml(node), pending].filter(
    (fact) => fact !== false && fact !== '',
  )
  return html`<div class="psub">${facts.map((fact, at) => html`${at > 0 && DOT_SEP}${fact}`)}${counts}</div>`
}

/** The file's folder, or its previous path if it was renamed. */
function placeHtml(node: MapNode): Html | false {
  if (node.type !== 'file') return false
  const { file, status } = node
  const before = status === 'renamed' && pageState.analysis && filesByPath(pageState.analysis).get(file)?.oldPath
  const place = before ? `was ${before}` : file.split('/').slice(0, -1).join('/')
  return place !== '' && html`<span class="place cut" data-full="${place}" title="${before || file}">${place}</span>`
}

function roleOf(node: MapNode): string {
  if (node.type === 'entry') return capitalize(node.root)
  return node.type === 'sink' ? (sinkLabels[node.sinkKind] ?? 'Effect') : ''
}

function stateOf(node: MapNode): string {
  if (node.type === 'sink') return node.tableState === 'new' ? 'new' : ''
  if (node.status === 'added') return 'new'
  return node.status === 'deleted' ? 'deleted' : ''
}
