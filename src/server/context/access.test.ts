import { expect, test } from 'vitest'
import { isAllowed, loopbackHosts } from './access.ts'

const token = 'a'.repeat(48)
const door = { port: 4317, token, loopback: new Set(loopbackHosts(4317)) }
const host = 'localhost:4317'

test.each([
  ['the token as a header', { host, 'x-quillmap-token': token }, true],
  ['the page itself', { host, origin: `http://${host}`, cookie: `a=b; quillmap-4317=${token}` }, true],
  ['an address that the user has entered', { host, cookie: `quillmap-4317=${token}`, 'sec-fetch-site': 'none' }, true],
  ['no token', { host }, false],
  ['a token that is too short', { host, 'x-quillmap-token': token.slice(1) }, false],
  ['another token', { host, 'x-quillmap-token': `b${token.slice(1)}` }, false],
  ['the cookie of an engine on another port', { host, cookie: `quillmap-4318=${token}` }, false],
  ['a foreign name that resolves to this machine', { host: 'evil.example:4317', 'x-quillmap-token': token }, false],
  ['no host', { 'x-quillmap-token': token }, false],
  ['a page on another port', { host, origin: 'http://localhost:3000', cookie: `quillmap-4317=${token}` }, false],
  ['a page without an origin of its own', { host, origin: 'null', 'x-quillmap-token': token }, false],
  [
    'an image on the page of another port',
    { host, cookie: `quillmap-4317=${token}`, 'sec-fetch-site': 'same-site' },
    false,
  ],
])('checks access: %s', (_who, headers, allowed) => {
  expect(isAllowed(headers, door)).toBe(allowed)
})
