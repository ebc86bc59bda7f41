import { type Html, html } from '../../kit/markup/html.ts'
import { paneState } from '../model/state.ts'

interface Fold {
  /** Names it for as long as the page lives. */
  key: string
  title: Html | string
  body: Html
  /** Until the person says otherwise. */
  open?: boolean
}

/** A part of the overview that folds, and stays as the person left it. */
export function foldHtml({ key, title, body, open = false }: Fold): Html {
  const { openSections, closedSections } = paneState
  const isOpen = openSections.has(key) || (open && !closedSections.has(key))
  return html`<details class="fold" data-fold="${key}" open="${isOpen && ''}"><summary>${title}</summary>${body}</details>`
}

export function rememberFold(key: string, open: boolean): void {
  const { openSections, closedSections } = paneState
  ;(open ? openSections : closedSections).add(key)
  ;(open ? closedSections : openSections).delete(key)
}
