import { afterEach, expect, test, vi } from 'vitest'
import { engineUrl } from '../../../common/engine-api.ts'
import { postJson } from './requests.ts'

afterEach(() => vi.unstubAllGlobals())

test.each<[what: string, answer: () => Response, reply: object]>([
  ['a success', () => Response.json({ editor: 'Zed' }), { ok: true, status: 200, editor: 'Zed' }],
  ['an error in a success', () => Response.json({ error: 'Busy.' }), { ok: false, status: 200, error: 'Busy.' }],
  ['a refusal', () => Response.json({ error: 'Busy.' }, { status: 409 }), { ok: false, status: 409, error: 'Busy.' }],
  [
    'a refusal without a message',
    () => new Response('not found', { status: 404 }),
    { ok: false, status: 404, error: 'No.' },
  ],
  ['a page instead of JSON', () => new Response('<p>'), { ok: false, status: 200, error: 'No.' }],
  [
    'a failed request',
    () => {
      throw new TypeError('fetch failed')
    },
    { ok: false, status: 0, error: "No. Quillo isn't running." },
  ],
])('handles %s', async (_, answer, reply) => {
  vi.stubGlobal('fetch', async () => answer())
  expect(await postJson(engineUrl('POST /api/open', { s: 'a' }), {}, 'No.')).toEqual(reply)
})
