import type { AccountStatus } from '../../../common/records/account.ts'

/** What the sign-in sheet shows, and what the person typed there: that outlasts every step. */
export interface AccountSheetState {
  /** "code" waits for what the mail brings. */
  step: 'login' | 'signup' | 'code' | 'offline'
  email: string
  firstName: string
  lastName: string
  /** The kind of request that sent the last mail. */
  mode: 'login' | 'signup'
  /** What is under way. */
  busy?: 'code' | 'resend' | 'verify' | 'check'
  error?: string
  note?: string
}

/** The sheet before anything was typed. */
export const START: AccountSheetState = { step: 'login', email: '', firstName: '', lastName: '', mode: 'login' }

/** The engine's word on who is signed in, or why there was none. */
export type Checked = AccountStatus | { error: string }

/** How far the person has come. */
export interface GateState {
  /** The sheet lies over the page. */
  shown: boolean
  /** The page was let start. */
  letIn: boolean
}

/** What a check does: lets the person in, changes the sheet, or nothing (undefined). */
export function afterCheck(
  state: AccountSheetState,
  checked: Checked,
  { shown, letIn }: GateState,
): 'in' | AccountSheetState | undefined {
  const { busy: _, ...rest } = state
  // Who waits for the mail stays there, whatever a single look says.
  const isWaiting = shown && state.step === 'code'
  if ('error' in checked) {
    return isWaiting || (letIn && !shown) ? undefined : { ...rest, step: 'offline', error: checked.error }
  }
  if (checked.person || !checked.required) return 'in'
  if (isWaiting) return undefined
  const { error: __, ...clean } = rest
  return { ...clean, step: state.step === 'signup' ? 'signup' : 'login' }
}

/** Another step, with all that was typed. */
export function showStep(state: AccountSheetState, step: AccountSheetState['step']): AccountSheetState {
  const { email, firstName, lastName, mode } = state
  return { email, firstName, lastName, mode, step }
}

const MAIL_SERVICES = [
  { domain: /@(?:gmail|googlemail)\.com$/i, name: 'Gmail', inbox: 'https://mail.google.com/mail/u/0/#inbox' },
  { domain: /@(?:outlook|hotmail|live|msn)\.[a-z.]+$/i, name: 'Outlook', inbox: 'https://outlook.live.com/mail/0/' },
]

/** Where the person reads the mail, when the address tells. */
export const mailService = (email: string) => MAIL_SERVICES.find(({ domain }) => domain.test(email.trim()))

/** What was typed is a whole code, or the mail's link. */
export function isWholeCode(typed: string): boolean {
  const code = typed.replace(/\s/g, '')
  if (/^\d{6}$/.test(code)) return true
  const link = URL.canParse(code) ? new URL(code) : undefined
  return link?.pathname.endsWith('/verify') === true && link.search !== ''
}
