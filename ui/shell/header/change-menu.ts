import type { WorkItem } from '../../../common/records/work.ts'
import { currentChange, currentRepo } from '../../core/change/changes.ts'
import { rescan } from '../../core/engine/rescan.ts'
import { closeLayer, isOpen, toggleLayer } from '../../core/layers/layers.ts'
import { menuLayer } from '../../core/layers/menu-layer.ts'
import { redraw } from '../../core/state/redraw.ts'
import { wideMode } from '../../core/state/review-state.ts'
import { desktop, exportedPage, pageState } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { icons } from '../../kit/pieces/icons.ts'
import { keysHtml } from '../../kit/pieces/keys.ts'
import { copyText } from '../../kit/toast.ts'
import { toggleWide } from '../../review/map/wide.ts'
import { renderAgentsMenu } from '../../review/talk/agents-menu.ts'
import { archiveChanges } from '../open/bookkeeping.ts'
import { openRepoInEditor, refreshChange, requestOpenInEditor } from './change-actions.ts'

const ACTIONS: Record<string, () => void> = {
  editor: requestOpenInEditor,
  branch() {
    const { branch } = currentChange()!
    void copyText(branch, 'Branch name copied', branch)
  },
  refresh: refreshChange,
  wide: () => toggleWide(),
  archive: () => archiveChanges([pageState.openId!]),
  rescan: () => void rescan(currentRepo()!),
  profile: () => desktop?.reveal(pageState.atlas!.profileSource!),
  repo: openRepoInEditor,
}

export function startChangeMenu(): void {
  on('click', '#changeMenuBtn', () => toggleLayer(menu))
  // The menu stays open while comments are sent, to show the progress.
  on('click', '#changeMenu :is(button, a):not([data-send-now])', ({ dataset }) => {
    closeLayer(menu)
    // Other modules handle some entries, such as those about agents and the shortcuts.
    const run = ACTIONS[dataset.do ?? '']
    if (!run) return 'pass'
    run()
  })
}

const menu = menuLayer('changeMenu', 'changeMenuBtn', () => redraw('header'), { about: () => pageState.openId })

export function menuButton(entries: () => Html): Html {
  const open = isOpen(menu)
  return html`<button id="changeMenuBtn" class="ibtn" aria-haspopup="menu" aria-expanded="${String(open)}" aria-label="More">${icons.dots}</button>${
    open && html`<div id="changeMenu" class="menu" role="menu" aria-label="More">${entries()}</div>`
  }`
}

export function changeEntries({ pr, review }: WorkItem): Html {
  return html`${!exportedPage && entry('editor', 'Open in editor', '⌘O')}
    ${pr && html`<a role="menuitem" href="${pr.url}" target="_blank" rel="noreferrer">Open PR on GitHub</a>`}
    ${entry('branch', 'Copy branch name')}
    ${!exportedPage && entry('refresh', 'Refresh', '⌘R')}
    ${entry('wide', wideMode.on ? 'Exit full screen' : 'Full screen', '⌘\\')}
    ${!review && entry('archive', 'Archive')}
    ${!exportedPage && html`<hr>${renderAgentsMenu()}`}
    <hr>${entry('keys', 'Keyboard shortcuts', '?')}`
}

export function codebaseEntries(): Html {
  return html`${entry('rescan', 'Rescan')}${pageState.atlas?.profileSource && entry('profile', 'Reveal profile')}${entry('repo', 'Open repo in editor')}`
}

function entry(action: string, label: string, keys?: string): Html {
  return html`<button role="menuitem" data-do="${action}">${label}${keys && keysHtml(keys)}</button>`
}
