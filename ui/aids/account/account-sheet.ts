import { CODE_SIGN_IN } from '../../../common/build-settings.ts'
import { engineUrl } from '../../../common/engine-api.ts'
import type { AccountStatus } from '../../../common/records/account.ts'
import { getJson, type PostReply, postJson, UNREACHABLE } from '../../core/engine/requests.ts'
import { closeLayer, type Layer, openLayer } from '../../core/layers/layers.ts'
import type { AccountGate } from '../../core/state/state.ts'
import { on } from '../../kit/events.ts'
import { draw } from '../../kit/markup/draw.ts'
import { byId } from '../../kit/markup/elements.ts'
import { type AccountSheetState, afterCheck, type Checked, isWholeCode, START, showStep } from './account-state.ts'
import { renderAccountSheet } from './account-view.ts'

const POLL_MS = 3000
const FAILED = 'Something went wrong.'

/** Covers the page until the user has signed in, if the engine requires that. `onRequired` is called if it does. */
export function createAccountGate(el: HTMLElement, onRequired: () => void): AccountGate {
  let letIn = () => {}
  const ready = new Promise<void>((resolve) => {
    letIn = resolve
  })
  let state = START
  let isShown = false
  let isIn = false
  let isRequired = false
  let poll: ReturnType<typeof setInterval> | undefined
  /** Number of the latest request. Responses to older ones are ignored. */
  let asked = 0

  const layer: Layer = {
    el: () => (isShown ? el : null),
    modal: true,
    // The user can't close the sheet.
    keys: (event) => event.key === 'Escape',
  }

  // Cover the page until the first check has finished.
  el.hidden = false
  el.className = 'sheet'

  function show(next: AccountSheetState): void {
    const isAnotherStep = next.step !== state.step || !isShown
    state = next
    draw(el, renderAccountSheet(state))
    if (!isShown) {
      isShown = true
      el.hidden = false
      openLayer(layer)
    }
    if (isAnotherStep) firstField()?.focus({ preventScroll: true })
  }

  const firstField = () => el.querySelector<HTMLElement>('input') ?? el.querySelector<HTMLElement>('[role="dialog"]')

  function hide(): void {
    clearInterval(poll)
    closeLayer(layer)
    isShown = false
    el.hidden = true
    el.replaceChildren()
    isIn = true
    letIn()
  }

  async function check(): Promise<void> {
    if (isShown && state.step === 'offline') show({ ...state, busy: 'check' })
    const question = ++asked
    const checked = await getJson(engineUrl('GET /api/account'), FAILED).catch(failure)
    if (question === asked) take(checked)
  }

  function take(checked: Checked): void {
    if ('required' in checked) {
      isRequired = checked.required
      if (isRequired) onRequired()
    }
    const next = afterCheck(state, checked, { shown: isShown, letIn: isIn })
    if (next === 'in') hide()
    else if (next) show(next)
  }

  async function sendMail(resend: boolean): Promise<void> {
    const { error: _, note: __, ...typed } = state
    const mode = resend ? state.mode : state.step === 'signup' ? 'signup' : 'login'
    clearInterval(poll)
    show({ ...typed, busy: resend ? 'resend' : 'code' })
    const { email, firstName, lastName } = state
    const reply = await postJson(engineUrl('POST /api/account/code'), { email, mode, firstName, lastName }, FAILED)
    const { busy, ...rest } = state
    if (!reply.ok) {
      show({ ...rest, error: sentence(reply) })
      if (state.step === 'code') startPolling()
      return
    }
    const again = CODE_SIGN_IN ? 'Sent a new code.' : 'Sent a new link. If it isn’t in your inbox, check spam.'
    const note = resend ? { note: again } : {}
    show({ ...rest, step: 'code', mode, ...note })
    startPolling()
  }

  function startPolling(): void {
    clearInterval(poll)
    poll = setInterval(() => void check(), POLL_MS)
  }

  async function verify(code: string): Promise<void> {
    if (state.busy) return
    const { error: _, note: __, ...rest } = state
    show({ ...rest, busy: 'verify' })
    const reply = await postJson(engineUrl('POST /api/account/verify'), { email: state.email, code }, FAILED)
    if (reply.ok) take(reply as AccountStatus)
    else show({ ...rest, error: sentence(reply) })
  }

  on('input', '#account [data-typed]', (field) => {
    state = { ...state, [field.dataset.typed!]: (field as HTMLInputElement).value }
  })
  on('input', '#accountCode', (field) => {
    const { value } = field as HTMLInputElement
    if (isWholeCode(value)) void verify(value)
  })
  on('submit', '#accountForm', (_, event) => {
    event.preventDefault()
    if (state.busy) return
    if (state.step === 'code') void verify((byId('accountCode') as HTMLInputElement).value)
    else void sendMail(false)
  })
  on('click', '#account [data-account="resend"]', () => void sendMail(true))
  on('click', '#account [data-account="check"]', () => void check())
  on('click', '#account [data-account-step]', ({ dataset }) => {
    clearInterval(poll)
    show(showStep(state, dataset.accountStep as AccountSheetState['step']))
  })
  return { ready, check: () => void check(), isRequired: () => isRequired }
}

const failure = (error: Error): Checked => ({ error: withStop(error.message) })

const sentence = ({ error = FAILED }: PostReply<object>): string => withStop(error)

/** This message has no period, but another sentence follows it. */
const withStop = (text: string): string => (text === UNREACHABLE ? `${text}.` : text)
