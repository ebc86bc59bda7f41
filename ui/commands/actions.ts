import { askAboutChecks } from '../aids/explain/checks.ts'
import { closeExplain } from '../aids/explain/explain.ts'
import { aidsState } from '../core/state/aids-state.ts'
import { redraw } from '../core/state/redraw.ts'
import { commentById } from '../core/state/state.ts'
import { byId } from '../kit/markup/elements.ts'
import { moveFocus } from '../kit/move-focus.ts'
import { currentDiff } from '../review/model/scroll.ts'
import { panelRows } from '../review/pane/focus.ts'
import { setCommentStatus } from '../review/talk/sending/comment-actions.ts'
import { reveal } from '../shell/layout/start.ts'

export function focusMap(): void {
  byId('map').focus({ preventScroll: true })
}

/** Focuses the pane's diff, or the pane itself if it has none, so that keys scroll it. */
export function focusPane(): void {
  reveal('panel')
  const diff = currentDiff()
  const pane = byId('pane')
  if (!diff) {
    // The pane is only focusable until it loses the focus. Otherwise, later clicks into it would move the focus here.
    pane.tabIndex = -1
    pane.addEventListener('blur', () => pane.removeAttribute('tabindex'), { once: true })
  }
  ;(diff ?? pane).focus({ preventScroll: true })
}

export function movePanelRow(step: 1 | -1): void {
  moveFocus(panelRows(), step)
}

/** Moves the focus by one message. From outside the conversation, starts at its first or last one. */
export function moveTimeline(step: 1 | -1): void {
  const items = [...byId('atl').querySelectorAll<HTMLElement>('.tcard[data-cid], .tline')]
  const isInside = items.some((item) => item.contains(document.activeElement))
  moveFocus(isInside || step > 0 ? items : items.slice(-1), step)
}

export function toggleResolved(card: HTMLElement): void {
  const comment = commentById(card.dataset.cid)
  if (comment) void setCommentStatus(comment.id, comment.status === 'resolved' ? 'open' : 'resolved')
}

/** Closes the explanation. If none is open, expands or collapses the strip's "More". */
export function toggleMore(): void {
  const { explainOpen, stripMore } = aidsState
  if (explainOpen) {
    closeExplain()
    return
  }
  aidsState.stripMore = !stripMore
  redraw('strip')
}

export function askAboutCheck(check: HTMLElement): void {
  askAbout(check.dataset.xi!)
}

export function askAboutAll(): void {
  askAbout(document.querySelector<HTMLElement>('[data-xaskall]')!.dataset.xaskall!)
}

/** `checks` are indexes in the explanation, separated by commas. */
function askAbout(checks: string): void {
  askAboutChecks(aidsState.explainOpen?.file ?? null, checks.split(',').map(Number))
}
