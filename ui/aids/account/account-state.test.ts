import { expect, test } from 'vitest'
import { afterCheck, isWholeCode, mailService, START, showStep } from './account-state.ts'

const nobody = { required: true, person: null }
const away = { error: "Couldn't reach Quillo." }
const shown = { shown: true, letIn: false }

test('lets signed-in users in, asks for an email address, or changes nothing', () => {
  const ada = { email: 'a@example.com', firstName: 'Ada', lastName: 'L' }
  expect(afterCheck(START, { required: true, person: ada }, shown)).toBe('in')
  expect(afterCheck(START, { required: false, person: null }, shown)).toBe('in')
  const typed = { ...START, step: 'signup' as const, email: 'a@example.com' }
  expect(afterCheck({ ...typed, busy: 'check' }, nobody, shown)).toEqual(typed)
  const waiting = { ...typed, step: 'code' as const }
  expect([nobody, away].map((checked) => afterCheck(waiting, checked, shown))).toEqual([undefined, undefined])
  // After signing out, start over instead of waiting for the last email.
  expect(afterCheck(waiting, nobody, { shown: false, letIn: true })).toMatchObject({ step: 'login' })
  expect(afterCheck(START, away, { shown: false, letIn: true })).toBeUndefined()
  expect(afterCheck(START, away, { shown: false, letIn: false })).toEqual({ ...START, step: 'offline', ...away })
  expect(showStep({ ...waiting, error: 'x', note: 'y' }, 'login')).toEqual({ ...typed, step: 'login' })
})

test('recognizes webmail services and complete codes', () => {
  const names = ['A@GMAIL.com', 'a@hotmail.co.uk', 'a@example.com'].map((email) => mailService(email)?.name)
  expect(names).toEqual(['Gmail', 'Outlook', undefined])
  expect(['123 456', '12345', 'https://a.b/verify?t=1', 'https://a.b/verify'].map(isWholeCode)).toEqual([
    true,
    false,
    true,
    false,
  ])
})
