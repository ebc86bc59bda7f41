import { expect, test } from 'vitest'
import { linkToken } from './link-token.ts'
import { codeRefusal, verifyRefusal } from './refusals.ts'

const refused = (status: number, json: object | null) => ({ ok: false, status, json })

test.each([
  [422, { error_code: 'otp_disabled' }, 404, "There's no Quillo account for that email. Sign up instead."],
  [
    422,
    { code: 422, msg: 'Signups not allowed for otp' },
    404,
    "There's no Quillo account for that email. Sign up instead.",
  ],
  [
    400,
    { message: 'For security purposes, wait 9 s' },
    429,
    'Too many codes asked for. Wait a minute, then try again.',
  ],
  [400, { error_code: 'email_address_not_authorized' }, 403, "Quillo can't send email to this address yet."],
  [400, { code: 'validation_failed', msg: 'No.' }, 400, 'Enter a valid email address.'],
  [418, { msg: '', error_description: 'No tea.' }, 400, 'No tea.'],
  [500, null, 503, "Couldn't send a code. Try again."],
])('explains why no code was sent: %i %j', (answered, json, status, message) => {
  expect(codeRefusal(refused(answered, json))).toMatchObject({ status, message })
})

test.each([
  [429, {}, 'code', 429, 'Too many tries. Wait a minute, then try again.'],
  [502, { message: 'invalid' }, 'code', 503, "Couldn't check the code. Try again."],
  [403, { error_code: 'otp_expired', msg: 'No.' }, 'code', 401, 'That code is wrong or has expired.'],
  [403, null, 'link', 401, 'That link is wrong or has expired.'],
  [403, { msg: 'Banned.' }, 'link', 401, 'Banned.'],
] as const)('explains why a code or link was rejected: %i %j', (answered, json, typed, status, message) => {
  expect(verifyRefusal(refused(answered, json), typed)).toMatchObject({ status, message })
})

test.each([
  ['https://a.example.com/auth/v1/verify?token=0123abcd&type=signup&redirect_to=x', 'signup'],
  ['https://a.example.com/auth/v1/verify?token_hash=0123abcd', 'email'],
  ['https://a.example.com/auth/v1/verify?token=0123abcd&type=recovery', undefined],
  ['https://a.example.com/auth/v1/verify?token=0123abc', undefined],
  ['https://a.example.com/auth/v1/verified?token=0123abcd', undefined],
  ['012345', undefined],
])('parses the sign-in link %s', (text, type) => {
  expect(linkToken(text)).toEqual(type ? { type, token_hash: '0123abcd' } : null)
})
