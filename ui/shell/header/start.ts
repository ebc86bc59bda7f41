import type { PrInfo, WorkItem } from '../../../common/records/work.ts'
import { openWalkthrough } from '../../aids/walks/walking/opening.ts'
import {
  canWalk,
  changeOpen,
  changeTitle,
  currentChange,
  currentRepo,
  defaultAgent,
} from '../../core/change/changes.ts'
import { placeBelow } from '../../core/layers/layers.ts'
import { setView } from '../../core/state/redraw.ts'
import { exportedPage, pageState } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byId } from '../../kit/markup/elements.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { oncePerFrame } from '../../kit/markup/once-per-frame.ts'
import { icons } from '../../kit/pieces/icons.ts'
import { keysHtml } from '../../kit/pieces/keys.ts'
import { DOT_SEP, statusPillHtml } from '../../kit/pieces/sections.ts'
import { fromMenu } from '../../review/pane/actions.ts'
import { openAgentTab } from '../../review/talk/agent-tab.ts'
import { listStatus } from '../changes/status.ts'
import { stackLineHtml } from '../codebase/stack-line.ts'
import { scheduleMarks } from '../layout/marks.ts'
import { drawBaseMenu, startBaseMenu } from './base-menu.ts'
import { copyFilePath, requestOpenInEditor } from './change-actions.ts'
import { changeEntries, codebaseEntries, menuButton, startChangeMenu } from './change-menu.ts'
import { factsView, startFacts } from './facts.ts'

const MENU_WIDTH = 240

/** The header above the map: the open change, its status and its actions. */
export function startHeader(): void {
  setView('header', drawHeader)
  on('click', '#nmEditor', () => fromMenu(requestOpenInEditor))
  on('click', '#nmCopy', () => fromMenu(copyFilePath))
  on('click', '#walkBtn', () => void openWalkthrough(undefined, { start: true }))
  on('click', '#messageBtn', () => openAgentTab())
  startChangeMenu()
  startBaseMenu()
  startFacts()
  new ResizeObserver(fitHeader).observe(byId('curTitle'))
}

interface HeaderRows {
  top: Html
  title: string
  tip: string
  facts: Html
}

function drawHeader(): void {
  const change = currentChange()
  const { top, title, tip, facts } = change
    ? changeRows(change)
    : pageState.openId === 'atlas'
      ? codebaseRows()
      : NO_ROWS
  const isOther = draw(byId('curTitle'), top)
  draw(byId('hTitle'), html`${title}`)
  byId('hTitle').title = tip
  if (draw(byId('stats'), facts) || isOther) fitSoon()
  const menu = document.getElementById('changeMenu')
  if (menu) placeBelow(menu, byId('changeMenuBtn'), { width: MENU_WIDTH, align: 'right' })
  drawBaseMenu()
  scheduleMarks()
}

/** The parts that the top row omits, step by step, until the rest fits. The panel has tabs for the omitted buttons. */
const SHORTER = ['', 'keys', 'keys walk', 'keys walk words', 'keys walk words pill', 'keys walk words pill buttons']

/** Cuts off no text: buttons become icons, and facts that don't fit move to the row's tooltip. */
function fitHeader(): void {
  const top = byId('curTitle')
  for (const left of SHORTER) {
    top.dataset.without = left
    if (top.scrollWidth <= top.clientWidth) break
  }
  const row = byId('stats')
  const end = row.getBoundingClientRect().right
  const hidden = [...row.children].filter((fact) => !fact.matches('.sep') && fact.getBoundingClientRect().right > end)
  row.dataset.tip = hidden.map((fact) => fact.textContent).join(' · ')
}

const fitSoon = oncePerFrame(fitHeader)

const NO_ROWS: HeaderRows = { top: html``, title: '', tip: '', facts: html`` }

function changeRows(change: WorkItem): HeaderRows {
  const { repo, pr, review, branch } = change
  const { dot, text } = listStatus(change)
  const canMessage = changeOpen() && !exportedPage
  return {
    top: html`${statusPillHtml(dot, text)}<span class="proj"><span class="cut">${repo}</span></span>${pr && [DOT_SEP, prLink(pr)]}<span class="acts">${
      canWalk() &&
      html`<button id="walkBtn" class="btn" data-tip="A guided tour, one changed area at a time" data-key="w"><span aria-hidden="true">▶</span><span class="words">Walk me through</span></button>`
    }${canMessage && messageButton(change)}${menuButton(() => changeEntries(change))}</span>`,
    title: changeTitle(change),
    tip: pr?.title || review?.title || branch,
    facts: factsView(change),
  }
}

function prLink({ number, url, draft, state }: PrInfo): Html {
  const isDraft = draft && state === 'OPEN'
  return html`<a class="pr" href="${url}" target="_blank" rel="noreferrer" data-tip="Open the PR on GitHub">#${number}${isDraft && ' draft'} ↗</a>`
}

function messageButton(change: WorkItem): Html {
  const agent = defaultAgent(change)?.name ?? 'the agent'
  return html`<button id="messageBtn" class="btn primary" data-tip="Message ${agent} about the whole change" data-key="⌘J">${icons.message}<span class="words">Message ${agent}</span>${keysHtml('⌘J')}</button>`
}

function codebaseRows(): HeaderRows {
  return {
    top: html`<span class="cut">${pageState.atlas?.repo}</span><span class="acts">${!exportedPage && currentRepo() && menuButton(codebaseEntries)}</span>`,
    title: 'Codebase',
    tip: '',
    facts: stackLineHtml(),
  }
}
