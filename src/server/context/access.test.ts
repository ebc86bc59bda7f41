import { Socket } from 'node:net'
import { expect, test, vi } from 'vitest'
import { isOwner } from '../../base/programs/owners.ts'
import { isAllowed, loopbackHosts } from './access.ts'

vi.mock('../../base/programs/owners.ts', () => ({ isOwner: vi.fn(async () => true) }))

const token = 'a'.repeat(48)
const cookie = 'c'.repeat(48)
const access = { port: 4317, token, cookie, loopback: new Set(loopbackHosts(4317)) }
const socket = new Socket()
const host = 'localhost:4317'

test.each([
  ['the token as a header', { host, 'x-quillmap-token': token }, true],
  ['the page itself', { host, origin: `http://${host}`, cookie: `a=b; quillmap-4317=${cookie}` }, true],
  ['an address that the user has entered', { host, cookie: `quillmap-4317=${cookie}`, 'sec-fetch-site': 'none' }, true],
  ['the token as a cookie', { host, cookie: `quillmap-4317=${token}` }, true],
  ['a cookie of another server before ours', { host, cookie: `quillmap-4317=x; quillmap-4317=${cookie}` }, true],
  ['no token', { host }, false],
  ["the cookie's value as a token", { host, 'x-quillmap-token': cookie }, false],
  ['a token that is too short', { host, 'x-quillmap-token': token.slice(1) }, false],
  ['another token', { host, 'x-quillmap-token': `b${token.slice(1)}` }, false],
  ['the cookie of an engine on another port', { host, cookie: `quillmap-4318=${cookie}` }, false],
  ['a foreign name that resolves to this machine', { host: 'evil.example:4317', 'x-quillmap-token': token }, false],
  ['no host', { 'x-quillmap-token': token }, false],
  ['a page on another port', { host, origin: 'http://localhost:3000', cookie: `quillmap-4317=${cookie}` }, false],
  ['a page without an origin of its own', { host, origin: 'null', 'x-quillmap-token': token }, false],
  [
    'an image on the page of another port',
    { host, cookie: `quillmap-4317=${cookie}`, 'sec-fetch-site': 'same-site' },
    false,
  ],
])('checks access: %s', async (_who, headers, allowed) => {
  expect(await isAllowed({ headers, socket }, access)).toBe(allowed)
})

test('looks up the calling user only for the cookie, which other users may have received', async () => {
  vi.mocked(isOwner).mockReset().mockResolvedValue(false)
  expect(await isAllowed({ headers: { host, 'x-quillmap-token': token }, socket }, access)).toBe(true)
  expect(isOwner).not.toHaveBeenCalled()
  expect(await isAllowed({ headers: { host, cookie: `quillmap-4317=${cookie}` }, socket }, access)).toBe(false)
})
