import type { Comment, Image } from '../../../common/records/comments.ts'
import type { PageBox, PageInfo } from '../../../common/records/page-notes.ts'
import { assetUrl } from '../../core/engine/page-api.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { keysHtml } from '../../kit/pieces/keys.ts'
import { fileName } from '../../kit/pieces/text.ts'
import { pagePath } from '../browser/stream/page-url.ts'

const PIN_WIDTH = 22

export type NoteState = 'draft' | 'sent' | 'resolved'

/** A note of the change: a draft, or sent as a comment. */
export interface NoteEntry {
  n: number
  /** Missing until the note is first saved. */
  id?: string
  page: PageInfo
  state: NoteState
  text: string
  image?: Image
  comment?: Comment
}

const elementLabel = ({ component, tag }: PageInfo): string => (component || tag ? `<${component || tag}>` : 'Page')

/** Renders the subject of a note, with its source file. */
export function noteChipHtml(page: PageInfo, isChanged: boolean, isLink = false): Html {
  const { kind, quote, file, line } = page
  const label = kind === 'text' ? `“${quote}”` : kind === 'area' ? `Area · ${elementLabel(page)}` : elementLabel(page)
  const chip = html`${isChanged && html`<i title="Changed in this diff">◆ </i>`}${label}${file && ` · ${fileName(file)}${line ? `:${line}` : ''}`}`
  return isLink && file
    ? html`<button class="nchip" data-note-file="${file}" data-line="${line}" title="Open ${file} in the diff">${chip}</button>`
    : html`<span class="nchip">${chip}</span>`
}

export interface RowFacts {
  isChanged: boolean
  isEdited: boolean
  /** Whether to show the state of the note. */
  tellsState: boolean
  isElsewhere: boolean
  isGone: boolean
}

export function noteRowHtml({ n, id, page, state, text, image, comment }: NoteEntry, facts: RowFacts): Html {
  const agent = comment?.delivered?.name
  const stands = { draft: '', resolved: 'Resolved', sent: agent ? `With ${agent}` : 'Waiting for an agent' }[state]
  const said = [
    facts.tellsState && stands,
    facts.isElsewhere && `on ${pagePath(page.url)}`,
    facts.isGone && 'Moved or gone from the page',
  ]
  const remove =
    state === 'draft'
      ? html`<button class="ibtn" data-note-delete="${id}" aria-label="Delete note ${n}">×</button>`
      : html`<button class="ibtn" data-note-clear="${id}" aria-label="Clear note ${n}" data-tip="Clear">×</button>`
  const words = text || html`<i>Writing…</i>`
  return html`<div class="nrow${facts.isEdited && ' on'}" data-note="${id}"><b class="npin ${state}">${state === 'resolved' ? '✓' : n}</b><div>${id ? html`<button class="ntext">${words}</button>` : html`<p>${words}</p>`}${noteChipHtml(page, facts.isChanged, true)}<small>${said.filter(Boolean).join(' · ')}</small></div>${image && html`<img src="${assetUrl(image)}" alt="">`}${id && remove}</div>`
}

/** `before` is the number of pins at the same place. This pin is put next to them. */
export function notePinHtml({ n, id, state, page }: NoteEntry, box: PageBox, isOn: boolean, before = 0): Html {
  const aside = before * PIN_WIDTH
  const [x, y] =
    page.kind === 'text' ? [box.x + box.w + 12 + aside, box.y + box.h / 2] : [box.x + box.w - 2 - aside, box.y + 2]
  return html`<button class="npin over ${state}${isOn && ' on'}" data-pin="${id}" aria-label="${state === 'resolved' ? 'Resolved note' : 'Note'} ${n}" style="left: ${x}px; top: ${y}px">${state === 'resolved' ? '✓' : n}</button>`
}

export const boxHtml = (look: string, { x, y, w, h }: PageBox): Html =>
  html`<i class="${look}" style="left: ${x}px; top: ${y}px; width: ${w}px; height: ${h}px"></i>`

export const writingHtml = (page: PageInfo, isChanged: boolean, text: string, isNew: boolean): Html =>
  html`${noteChipHtml(page, isChanged)}<textarea id="nText" class="field" rows="3" aria-label="Note" placeholder="What should change here?">${'\n'}${text}</textarea><button id="nSave" class="btn primary">${isNew ? 'Add note' : 'Save'}${keysHtml('⌘↵')}</button>`

export function resolvedHtml({ text, comment }: NoteEntry, resolved: number): Html {
  const answer = comment?.turns?.findLast(({ kind }) => kind === 'resolve')?.text
  return html`<b>✓ Resolved</b><p>${text}</p>${answer && html`<p class="answer">${answer}</p>`}<div class="ndone"><button class="link" data-note-done="open">What changed</button>${resolved > 1 && html`<button class="btn" data-note-done="all">Clear all ${resolved}</button>`}<button id="nClear" class="btn" data-note-done="one">Clear</button></div>`
}
