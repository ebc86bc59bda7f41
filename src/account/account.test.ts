import { afterEach, expect, test, vi } from 'vitest'
import { Account } from './account.ts'

afterEach(() => vi.unstubAllEnvs())

test('someone has to sign in only where there is a backend to sign in with', async () => {
  expect(await new Account().status()).toEqual({ required: false, person: null })
  vi.stubEnv('QUILLMAP_SUPABASE_URL', 'https://accounts.example.com/')
  expect(new Account().required).toBe(false)
  vi.stubEnv('QUILLMAP_SUPABASE_KEY', 'publishable')
  expect(new Account()).toMatchObject({ required: true, url: 'https://accounts.example.com', key: 'publishable' })
  expect(new Account({ required: false }).required).toBe(false)
})
