import type { AccountStatus } from '../../../common/records/account.ts'

/** The typed values are kept when the step changes. */
export interface AccountSheetState {
  /** "code" waits until the user enters the code or clicks the link in the email. */
  step: 'login' | 'signup' | 'code' | 'offline'
  email: string
  firstName: string
  lastName: string
  /** The step that sent the last email. */
  mode: 'login' | 'signup'
  /** The request in progress. */
  busy?: 'code' | 'resend' | 'verify' | 'check'
  error?: string
  note?: string
}

export const START: AccountSheetState = { step: 'login', email: '', firstName: '', lastName: '', mode: 'login' }

export type Checked = AccountStatus | { error: string }

export interface GateState {
  /** Whether the sheet is open. */
  shown: boolean
  /** Whether the page was allowed to start. */
  letIn: boolean
}

/** Returns "in" to let the user in, the new state of the sheet, or undefined to change nothing. */
export function afterCheck(
  state: AccountSheetState,
  checked: Checked,
  { shown, letIn }: GateState,
): 'in' | AccountSheetState | undefined {
  const { busy: _, ...rest } = state
  // Keep waiting for the email, even if a check fails.
  const isWaiting = shown && state.step === 'code'
  if ('error' in checked) {
    return isWaiting || (letIn && !shown) ? undefined : { ...rest, step: 'offline', error: checked.error }
  }
  if (checked.person || !checked.required) return 'in'
  if (isWaiting) return undefined
  const { error: __, ...clean } = rest
  return { ...clean, step: state.step === 'signup' ? 'signup' : 'login' }
}

/** Returns the state for another step. Keeps what was typed, but no messages. */
export function showStep(state: AccountSheetState, step: AccountSheetState['step']): AccountSheetState {
  const { email, firstName, lastName, mode } = state
  return { email, firstName, lastName, mode, step }
}

const MAIL_SERVICES = [
  { domain: /@(?:gmail|googlemail)\.com$/i, name: 'Gmail', inbox: 'https://mail.google.com/mail/u/0/#inbox' },
  { domain: /@(?:outlook|hotmail|live|msn)\.[a-z.]+$/i, name: 'Outlook', inbox: 'https://outlook.live.com/mail/0/' },
]

/** Returns the webmail service for an address, if it is a known one. */
export const mailService = (email: string) => MAIL_SERVICES.find(({ domain }) => domain.test(email.trim()))

/** Whether the text is a complete code, or the link from the email. */
export function isWholeCode(typed: string): boolean {
  const code = typed.replace(/\s/g, '')
  if (/^\d{6}$/.test(code)) return true
  const link = URL.canParse(code) ? new URL(code) : undefined
  return link?.pathname.endsWith('/verify') === true && link.search !== ''
}
