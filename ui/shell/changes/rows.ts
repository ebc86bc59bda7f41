import type { WorkItem } from '../../../common/records/work.ts'
import { changeTitle, worktreeFolder } from '../../core/change/changes.ts'
import { listFlags, pageState } from '../../core/state/state.ts'
import { type Html, html, type Piece } from '../../kit/markup/html.ts'
import { dashedRing, icons } from '../../kit/pieces/icons.ts'
import { gridRowHtml, statusDotHtml } from '../../kit/pieces/sections.ts'
import { hasUnseenWork } from '../open/bookkeeping.ts'
import type { ListRow } from './groups.ts'
import { listStatus } from './status.ts'

export function workRow({ change, stacked }: ListRow): Html {
  const { id, branch, stackedOn, path, newAnswers } = change
  const { dot, text, extra } = listStatus(change)
  const isOpen = id === pageState.openId
  const classes = [
    'wrow',
    isOpen && 'on',
    id === listFlags.listCursor && 'cursor',
    stacked && 'stacked',
    (newAnswers > 0 || hasUnseenWork(change)) && 'unseen',
  ]
  const tip = [changeTitle(change), branch, stackedOn && `stacked on ${stackedOn}`, path]
  return html`<div class="${joined(classes, ' ')}" role="row" aria-label="${joined([changeTitle(change), text, extra], ', ')}" aria-selected="${String(isOpen)}" data-s="${id}" title="${joined(tip, '\n')}">
    <span role="gridcell">${statusDotHtml(dot)}<b class="cut">${nameOf(change)}</b><small><span class="cut">${text}</span>${extra && html`<span class="extra">${extra}</span>`}</small></span>
    <span class="racts" role="gridcell">${actionsOf(change)}</span></div>`
}

const joined = (parts: (string | false | undefined)[], by: string) => parts.filter(Boolean).join(by)

function nameOf(change: WorkItem): Piece {
  const { branch, pr, review, subject } = change
  const isNameless = branch === '(detached)' && !(pr?.title || review?.title || subject)
  return isNameless ? html`Detached · <code>${worktreeFolder(change)}</code>` : changeTitle(change)
}

function actionsOf(change: WorkItem): Html {
  if (!change.review) {
    return html`<button class="ibtn" tabindex="-1" data-archive="${change.id}" title="" data-tip="Archive" data-key="e" aria-label="Archive ${changeTitle(change)}">${icons.archive}</button>`
  }
  return html`<button class="ibtn" data-refresh="${change.id}" title="" data-tip="Fetch the latest pushed commits" aria-label="Refresh">${icons.refresh}</button><button class="ibtn" data-remove="${change.id}" title="" data-tip="Remove this review and its checkout" aria-label="Remove">${icons.close}</button>`
}

/** The row of a review that is being checked out. */
export function pendingRow(label: string, stage: string): Html {
  return html`<div class="wrow still" role="row" aria-label="Checking out ${label}, ${stage}"><span role="gridcell"><span role="status">${dashedRing(true)}<b class="cut">Checking out ${label}</b><small class="cut">${stage}…</small></span></span>
    <span class="racts" role="gridcell"><button class="ibtn" data-cancel="${label}" data-tip="Cancel" aria-label="Cancel ${label}">${icons.close}</button></span></div>`
}

/** The row of a review whose checkout has failed. It stays until the user retries or dismisses it. */
export function failedRow(label: string, error: string): Html {
  return html`<div class="wrow still" role="row" aria-label="Couldn't review ${label}"><span role="gridcell"><span role="alert">${statusDotHtml('bad')}<b class="cut">Couldn't review ${label}</b>
    <small><span class="cut" title="${error}">${error}</span> · <button class="link" data-retry="${label}">Retry</button></small></span></span>
    <span class="racts" role="gridcell"><button class="ibtn" data-dismiss="${label}" data-tip="Dismiss" aria-label="Dismiss">${icons.close}</button></span></div>`
}

export function foldRow(fold: string, title: string, count: number, isOpen: boolean): Html {
  return gridRowHtml(
    html`<button class="wfold" data-fold="${fold}" aria-expanded="${String(isOpen)}">${title} · ${count}${icons.chevronRight}</button>`,
  )
}
