import type { WorkItem } from '../../../common/records/work.ts'
import { changeTitle, visibleChanges } from '../../core/changes.ts'
import { fill, ports } from '../../core/ports.ts'
import { redraw, setView } from '../../core/redraw.ts'
import { listFlags, pageState } from '../../core/state.ts'
import { draw } from '../../kit/draw.ts'
import { byId } from '../../kit/elements.ts'
import { on } from '../../kit/events.ts'
import { type Html, html } from '../../kit/html.ts'
import { makeCurrent } from '../bookkeeping.ts'
import { updateBadge } from '../notices/badge.ts'
import { needsYou } from '../waiting.ts'
import { listStatus } from './status.ts'

/** The list of changes in the sidebar. */
export function startChanges(): void {
  fill('shell', { openChange })
  setView('list', () => {
    draw(byId('sessions'), changesView(visibleChanges(), listFlags.repoList, pageState.cur))
    redraw('header')
    redraw('project')
    updateBadge(visibleChanges().filter(needsYou).length)
  })
  on('click', '#sessions [data-s]', (row) => openChange(row.dataset.s!))
}

function openChange(id: string): void {
  if (id === pageState.cur) return
  makeCurrent(id)
  redraw('list')
  void ports.shell.loadCurrentView()
}

/** The changes, or what to do to get one. */
function changesView(changes: WorkItem[], repos: string[], open: string | null): Html {
  if (changes.length) return html`${changes.map((change) => rowView(change, change.id === open))}`
  return repos.length
    ? html`<p class="hint">No agent work yet. Start an agent in a worktree of a project, and its change shows up here.</p>`
    : html`<p class="hint">No project yet. Run <code>quillmap up</code> in a repository to see its changes here.</p>`
}

function rowView(change: WorkItem, on: boolean): Html {
  const title = changeTitle(change)
  const { dot, text } = listStatus(change)
  return html`<button class="wrow${on && ' on'}" role="option" aria-selected="${String(on)}" data-s="${change.id}" title="${[title, change.branch, change.path].join('\n')}">
    <i class="dot ${dot}"></i><b class="cut">${title}</b><small class="cut">${text}</small>
  </button>`
}

/** Opens the form for the review of a branch or pull request, with the focus in its field. */
export function openReviewForm(): void {}
