import { type Address, type BodyOf, type EngineUrl, engineUrl, type ReplyOf } from '../../../../common/engine-api.ts'
import type { ShareLink, SharePayload } from '../../../../common/records/shares.ts'
import { filesByPath } from '../../../core/change/change-index.ts'
import { currentChange } from '../../../core/change/changes.ts'
import { getJson, type PostReply, postJson } from '../../../core/engine/requests.ts'
import { closeLayer, type Layer, openLayer } from '../../../core/layers/layers.ts'
import { aidsState } from '../../../core/state/aids-state.ts'
import { exportedPage, fixturesMode, pageState } from '../../../core/state/state.ts'
import { currentPart, currentWalkthrough, hunkAt, tourState, walkKey, walkSteps } from '../../../core/walk-model.ts'
import { on } from '../../../kit/events.ts'
import { draw } from '../../../kit/markup/draw.ts'
import { byIdOrNew } from '../../../kit/markup/elements.ts'
import { type Html, html } from '../../../kit/markup/html.ts'
import { icons } from '../../../kit/pieces/icons.ts'
import { plural } from '../../../kit/pieces/text.ts'
import { toast } from '../../../kit/toast.ts'
import { walkWriting } from '../walking/state.ts'
import { drawPane } from '../walking/walk-loader.ts'
import { sharePayload } from './share-payload.ts'

const COPIED_MS = 1600

/** Sharing needs accounts. */
let hasAccounts = false

/** Loads which walkthroughs are shared, and whether sharing is possible. */
export async function fetchShares(): Promise<void> {
  const account = getJson(engineUrl('GET /api/account')).then(({ required }) => {
    hasAccounts = required
  })
  const shares = getJson(engineUrl('GET /api/account/shares')).then((answer) => {
    aidsState.shares = answer.shares ?? {}
  })
  await Promise.allSettled([account, shares])
}

/** Returns undefined if there is nothing to share, or sharing isn't possible. */
export function shareButtonHtml(look: 'btn' | 'quiet' = 'btn'): Html | undefined {
  if (exportedPage || fixturesMode || !hasAccounts || walkSteps().length === 0 || walkWriting()) return undefined
  const isShared = aidsState.shares[walkKey()] !== undefined
  return html`<button id="tourShare" class="btn ${look}">${isShared ? html`${icons.globe}Shared` : 'Share'}</button>`
}

function payloadNow(): SharePayload | undefined {
  const walk = currentWalkthrough()
  const steps = walkSteps()
  if (!walk || steps.length === 0) return undefined
  const files = tourState.tour?.sub ? undefined : filesByPath(pageState.analysis!)
  return sharePayload({
    walk,
    steps,
    title: currentPart()?.title,
    agent: currentChange()?.agents[0]?.kind,
    hunkAt,
    statusOf: (file) => files?.get(file)?.status,
  })
}

/** State of the open sheet. `walk` is the key of its walkthrough. */
interface Sheet {
  walk: string
  steps: number
  busy: boolean
  error?: string
  /** Number of files that were left out of the link, because they may contain secrets. */
  hidden: number
  copied: boolean
}

let sheet: Sheet | undefined

const layer: Layer = {
  el: () => document.getElementById('shareSheet'),
  modal: true,
  keys(event) {
    // If a button has the focus, Enter must press that button.
    if (event.key !== 'Enter' || !sheet || linkOf(sheet) || (event.target as Element).matches('button')) return false
    event.preventDefault()
    event.stopImmediatePropagation()
    void createLink()
    return true
  },
  close() {
    layer.el()?.remove()
    sheet = undefined
  },
}

const linkOf = ({ walk }: Sheet): ShareLink | undefined => aidsState.shares[walk]

function shareWalkthrough(): void {
  const payload = payloadNow()
  if (!payload) return
  closeLayer(layer)
  byIdOrNew('shareSheet', { className: 'sheet' })
  sheet = { walk: walkKey(), steps: payload.steps.length, busy: false, hidden: 0, copied: false }
  drawSheet()
  openLayer(layer)
  focusMain()
}

const focusMain = () => document.querySelector<HTMLElement>('#shareSheet .primary')?.focus({ preventScroll: true })

function drawSheet(): void {
  const el = layer.el()
  if (el && sheet) draw(el, sheetHtml(sheet, linkOf(sheet)))
}

function sheetHtml(sheet: Sheet, link: ShareLink | undefined): Html {
  return html`<div role="dialog" aria-modal="true" aria-labelledby="shareTitle"><h2 id="shareTitle">Share this walkthrough</h2>${
    link ? linkHtml(sheet, link) : offerHtml(sheet)
  }</div>`
}

function errorHtml({ error }: Sheet): Html | undefined {
  return error ? html`<p class="error" role="alert">${error}</p>` : undefined
}

function offerHtml(sheet: Sheet): Html {
  const { steps, busy } = sheet
  return html`<p>Anyone with the link can read ${steps === 1 ? 'this step' : `these ${steps} steps`} and the code they show. The page isn’t listed or searchable, and you can stop sharing any time.</p>${errorHtml(sheet)}<footer><button id="shareCancel" class="btn">Cancel</button><button id="shareCreate" class="btn primary" disabled="${busy && ''}">${busy ? 'Making the link…' : 'Create link'}</button></footer>`
}

function linkHtml(sheet: Sheet, { url }: ShareLink): Html {
  const { busy, copied, hidden } = sheet
  const left =
    hidden > 0 && ` ${plural(hidden, 'file')} that can hold secrets ${hidden === 1 ? 'was' : 'were'} left out.`
  return html`<div class="sharelink"><input id="shareUrl" class="field" readonly value="${url}" aria-label="Link to this walkthrough"><button id="shareCopy" class="btn">${copied ? icons.check : icons.copy}${copied ? 'Copied' : 'Copy'}</button></div><p>Anyone with the link can read it. The page isn’t listed or searchable.${left}</p>${errorHtml(sheet)}<footer><button id="shareStop" class="btn" disabled="${busy && ''}">${busy ? 'Stopping…' : 'Stop sharing'}</button><a class="btn" href="${url}" target="_blank" rel="noopener noreferrer">${icons.external}Open</a><button id="shareDone" class="btn primary">Done</button></footer>`
}

/** Sends a request for the sheet. Returns undefined if the user has to sign in first. */
async function ask<A extends Address>(
  own: Sheet,
  url: EngineUrl<A>,
  body: BodyOf<A>,
  failed: string,
): Promise<PostReply<ReplyOf<A>> | undefined> {
  Object.assign(own, { busy: true, error: undefined })
  drawSheet()
  const reply = await postJson(url, body, failed)
  own.busy = false
  if (reply.status === 401 && sheet === own) {
    closeLayer(layer)
    pageState.accountGate?.check()
    return undefined
  }
  if (!reply.ok) own.error = reply.error
  return reply
}

async function createLink(): Promise<void> {
  const own = sheet
  const walkthrough = payloadNow()
  if (!own || own.busy || !walkthrough) return
  const failed = 'Couldn’t make the link. Try again.'
  const body = { walk: own.walk, walkthrough }
  const reply = await ask(own, engineUrl('POST /api/account/share'), body, failed)
  if (reply?.share) {
    aidsState.shares = { ...aidsState.shares, [own.walk]: reply.share }
    own.hidden = reply.hidden ?? 0
    drawPane()
    if (sheet === own) void copyLink()
  }
  drawSheet()
  // The pressed button is gone, so the focus has to move.
  if (reply?.share && sheet === own) focusMain()
}

async function copyLink(): Promise<void> {
  const own = sheet
  const link = own && linkOf(own)
  if (!link) return
  try {
    await navigator.clipboard.writeText(link.url)
  } catch {
    toast('Couldn’t copy the link')
    return
  }
  own.copied = true
  drawSheet()
  setTimeout(() => {
    own.copied = false
    drawSheet()
  }, COPIED_MS)
}

async function stopSharing(): Promise<void> {
  const own = sheet
  if (!own || own.busy) return
  const failed = 'Couldn’t stop sharing. Try again.'
  const reply = await ask(own, engineUrl('POST /api/account/unshare'), { walk: own.walk }, failed)
  if (reply?.ok) {
    const { [own.walk]: _, ...others } = aidsState.shares
    aidsState.shares = others
    if (sheet === own) closeLayer(layer)
    drawPane()
    toast('Stopped sharing. The link no longer opens.')
  }
  drawSheet()
}

export function startSharing(): void {
  on('click', '#tourShare', shareWalkthrough)
  on('click', '#shareSheet', (veil, { target }) => (target === veil ? closeLayer(layer) : 'pass'))
  on('click', ':is(#shareCancel, #shareDone)', () => closeLayer(layer))
  on('click', '#shareCreate', () => void createLink())
  on('click', '#shareCopy', () => void copyLink())
  on('click', '#shareStop', () => void stopSharing())
  on('focus', '#shareUrl', (field) => (field as HTMLInputElement).select())
}
