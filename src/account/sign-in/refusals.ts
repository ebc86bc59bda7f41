import { asObject } from '../../../common/json-values.ts'
import { AccountError } from './account-error.ts'
import type { BackendAnswer } from './backend.ts'

interface Refused {
  status: number
  code: string
  message: string
}

type Rule = [fits: (refused: Refused) => boolean, message: string, status: number]

const EMAIL_INVALID = ['email_address_invalid', 'validation_failed']

/** The reasons why no code was sent. The first matching rule applies. */
const NO_CODE: Rule[] = [
  [
    ({ code, message }) => code === 'otp_disabled' || /signups? not allowed/i.test(message),
    "There's no Quillo account for that email. Sign up instead.",
    404,
  ],
  [
    ({ status, message }) => status === 429 || /rate limit|security purposes/i.test(message),
    'Too many codes asked for. Wait a minute, then try again.',
    429,
  ],
  [({ code }) => code === 'email_address_not_authorized', "Quillo can't send email to this address yet.", 403],
  [({ code }) => EMAIL_INVALID.includes(code), 'Enter a valid email address.', 400],
]

/**
 * Returns the code and message of an error response, or '' if one is missing. The backend's services name them
 * differently.
 */
export function errorText(json: unknown): { code: string; message: string } {
  const { error_code, code, msg, message, error_description, error } = asObject(json)
  return {
    code: String(error_code || code || ''),
    message: String(msg || message || error_description || error || ''),
  }
}

/** Returns the error for a user whose sign-in email couldn't be sent. */
export function codeRefusal({ status, json }: BackendAnswer): AccountError {
  const refused = { status, ...errorText(json) }
  const rule = NO_CODE.find(([fits]) => fits(refused))
  if (rule) return new AccountError(rule[1], rule[2])
  return new AccountError(refused.message || "Couldn't send a code. Try again.", status >= 500 ? 503 : 400)
}

/** Returns the error for a user whose code or pasted link was rejected. */
export function verifyRefusal({ status, json }: BackendAnswer, typed: 'code' | 'link'): AccountError {
  if (status === 429) return new AccountError('Too many tries. Wait a minute, then try again.', 429)
  if (status >= 500) return new AccountError("Couldn't check the code. Try again.", 503)
  const { code, message } = errorText(json)
  const wrong = code === 'otp_expired' || /expired|invalid/i.test(message)
  return new AccountError(wrong || !message ? `That ${typed} is wrong or has expired.` : message, 401)
}
