import type { WorkItem } from '../../common/records/work.ts'
import { changeTitle } from '../core/changes.ts'
import { type Html, html } from '../kit/html.ts'
import { changeStatus } from './change-words.ts'

/** The name over the sidebar: the open change's project, else the first that is watched. */
export function projectView(repos: string[], open: WorkItem | undefined): Html {
  return html`${open?.repo ?? folderName(repos[0])}`
}

/** The list of changes, or what to do to get one. */
export function changesView(changes: WorkItem[], repos: string[], open: string): Html {
  if (changes.length) return html`${changes.map((change) => rowView(change, change.id === open))}`
  return repos.length
    ? html`<p class="hint">No agent work yet. Start an agent in a worktree of ${folderName(repos[0])}, and its change shows up here.</p>`
    : html`<p class="hint">No project yet. Run <code>quillmap up</code> in a repository to see its changes here.</p>`
}

function rowView(change: WorkItem, on: boolean): Html {
  const title = changeTitle(change)
  const { dot, text } = changeStatus(change)
  return html`<button class="wrow${on && ' on'}" role="option" aria-selected="${String(on)}" data-s="${change.id}" title="${[title, change.branch, change.path].join('\n')}">
    <i class="dot ${dot}"></i><b class="cut">${title}</b><small class="cut">${text}</small>
  </button>`
}

function folderName(path = ''): string {
  return path.split(/[\\/]/).filter(Boolean).at(-1) ?? ''
}
