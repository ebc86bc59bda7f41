import { afterEach, expect, test, vi } from 'vitest'
import { postJson } from './requests.ts'

afterEach(() => vi.unstubAllGlobals())

test.each<[what: string, answer: () => Response, reply: object]>([
  ['a success', () => Response.json({ editor: 'Zed' }), { ok: true, status: 200, editor: 'Zed' }],
  ['an error in a success', () => Response.json({ error: 'Busy.' }), { ok: false, status: 200, error: 'Busy.' }],
  ['a refusal', () => Response.json({}, { status: 400, statusText: 'Bad' }), { ok: false, status: 400, error: 'Bad' }],
  ['a page in place of JSON', () => new Response('<p>'), { ok: false, status: 200, error: "Couldn't reach Quillo" }],
  [
    'no answer',
    () => {
      throw new TypeError('fetch failed')
    },
    { ok: false, status: 0, error: "Couldn't reach Quillo" },
  ],
])('%s', async (_, answer, reply) => {
  vi.stubGlobal('fetch', async () => answer())
  expect(await postJson('/api/open')).toEqual(reply)
})
