import { CODE_SIGN_IN } from '../../../common/build-settings.ts'
import { type Html, html } from '../../kit/markup/html.ts'
import { dashedRing } from '../../kit/pieces/icons.ts'
import { type AccountSheetState, mailService } from './account-state.ts'

const MEANS = CODE_SIGN_IN ? 'a 6‑digit code' : 'a sign‑in link'
const SEND = CODE_SIGN_IN ? 'Send code' : 'Email me a link'

export function renderAccountSheet(state: AccountSheetState): Html {
  const { step, error, note } = state
  const [title, lead, content, foot] = STEPS[step](state)
  return html`<div role="dialog" aria-modal="true" aria-label="Quillo account" class="account" tabindex="-1">
    ${LOGO}<h2>${title}</h2><p class="lead">${lead}</p>
    <form id="accountForm">${content}${step !== 'offline' && error && html`<p class="error" role="alert">${error}</p>`}${note && html`<p class="note" role="status">${note}</p>`}${step !== 'offline' && send(state)}</form>
    ${foot && html`<p class="other">${foot}</p>`}
  </div>`
}

type Step = (state: AccountSheetState) => [title: string, lead: Html, content: Html, foot?: Html]

const STEPS: Record<AccountSheetState['step'], Step> = {
  login: ({ email }) => [
    'Log in to Quillo',
    html`We’ll email you ${MEANS}.<br>No password needed.`,
    emailField(email),
    html`New to Quillo? ${toStep('signup', 'Create an account')}`,
  ],
  signup: ({ email, firstName, lastName }) => [
    'Create your account',
    html`We’ll email you ${MEANS} to confirm it’s you.`,
    html`<div class="names">${nameField('firstName', 'First name', firstName, 'given-name')}${nameField('lastName', 'Last name', lastName, 'family-name')}</div>${emailField(email)}`,
    html`Already have an account? ${toStep('login', 'Log in')}`,
  ],
  code: (state) => [
    'Check your email',
    CODE_SIGN_IN
      ? html`Enter the 6-digit code we sent to <b>${state.email}</b>.`
      : html`We sent a sign-in link to <b>${state.email}</b>.<br>Click it and Quillo opens by itself.`,
    CODE_SIGN_IN
      ? html`<label>Code<input id="accountCode" class="field" inputmode="numeric" autocomplete="one-time-code" required></label>`
      : html`<p class="waits" role="status">${dashedRing(true)}Waiting for you to click the link</p>`,
    html`${action(state, 'resend', CODE_SIGN_IN ? 'Send a new code' : 'Send a new link')} · ${toStep(state.mode, 'Use a different email')}`,
  ],
  offline: (state) => [
    'Can’t reach Quillo',
    html`${state.error || 'Quillo’s servers didn’t answer.'} Check your connection, then try again.`,
    action(state, 'check', 'Try again', 'btn primary'),
  ],
}

function send(state: AccountSheetState): Html | undefined {
  if (state.step !== 'code') return submit(state, 'code', SEND)
  if (CODE_SIGN_IN) return submit(state, 'verify', 'Continue')
  const service = mailService(state.email)
  return (
    service && html`<a class="btn" href="${service.inbox}" target="_blank" rel="noreferrer">Open ${service.name} ↗</a>`
  )
}

const submit = ({ busy }: AccountSheetState, doing: AccountSheetState['busy'], label: string) =>
  html`<button class="btn primary" disabled="${busy && ''}">${label}${busy === doing && '…'}</button>`

const action = ({ busy }: AccountSheetState, doing: AccountSheetState['busy'], label: string, look = 'link') =>
  html`<button type="button" class="${look}" data-account="${doing}" disabled="${busy && ''}">${label}${busy === doing && '…'}</button>`

const toStep = (step: string, label: string) =>
  html`<button type="button" class="link" data-account-step="${step}">${label}</button>`

const emailField = (email: string) =>
  html`<label>Email<input id="accountEmail" data-typed="email" class="field" type="email" autocomplete="email" placeholder="ada@example.com" required value="${email}"></label>`

const nameField = (name: string, label: string, value: string, autocomplete: string) =>
  html`<label>${label}<input id="${name}" data-typed="${name}" class="field" autocomplete="${autocomplete}" required value="${value}"></label>`

/** Same shape as the app icon. */
const LOGO = html`<svg class="mark" viewBox="0 0 48 48" aria-hidden="true"><circle cx="21" cy="21" r="13"/><path d="M25 25l12 12"/><circle class="tip" cx="38.500" cy="38.500" r="4"/></svg>`
