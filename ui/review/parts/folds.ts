import { type Html, html } from '../../kit/markup/html.ts'
import { paneState } from '../model/state.ts'

interface Fold {
  /** Identifies it as long as the page is open. */
  key: string
  title: Html | string
  body: Html
  /** A button next to the title. */
  action?: Html | false
  /** The state until the user changes it. */
  open?: boolean
}

/** A collapsible part of the overview that stays as the user left it. */
export function foldHtml({ key, title, body, action, open = false }: Fold): Html {
  const { openSections, closedSections } = paneState
  const isOpen = openSections.has(key) || (open && !closedSections.has(key))
  const fold = html`<details class="fold" data-fold="${key}" open="${isOpen && ''}"><summary>${title}</summary>${body}</details>`
  // Screen readers can't reach a button inside a summary.
  return action ? html`<div class="foldbox">${fold}${action}</div>` : fold
}

export function rememberFold(key: string, open: boolean): void {
  const { openSections, closedSections } = paneState
  ;(open ? openSections : closedSections).add(key)
  ;(open ? closedSections : openSections).delete(key)
}
