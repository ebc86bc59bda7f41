import { afterEach, expect, test, vi } from 'vitest'
import type { Comment } from '../../../common/records/comments.ts'

afterEach(() => vi.unstubAllGlobals())

/** Loads the module as a new page would. `saved` is the data of a saved page. */
async function openApi(kept: Record<string, string>, saved?: object) {
  vi.stubGlobal('__QUILLMAP__', saved)
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept[key] ?? null,
    setItem(key: string, text: string) {
      kept[key] = text
    },
    removeItem(key: string) {
      delete kept[key]
    },
  })
  vi.resetModules()
  return import('./page-api.ts')
}

const written = (text: string) => ({ id: text, text }) as Comment
const summary = { filesChanged: 2 }

test('separates the comments of saved pages with the same change id', async () => {
  const kept = {}
  const first = { repo: 'shop', summary, files: [], comments: [written('old')] }
  const one = await openApi(kept, first)
  const { sessions: changes } = await one.pageApi.changes()
  expect(changes).toMatchObject([{ id: 'single', branch: 'working tree', version: 1, openAsks: 0 }])
  expect(await one.pageApi.analysis('single')).toMatchObject({ repo: 'shop', version: 1 })
  one.pageComments.save([written('new')], 'single')
  expect(await one.pageApi.comments('single')).toEqual([written('new')])

  const again = await openApi(kept, first)
  expect(await again.pageApi.comments('single')).toEqual([written('new')])
  const other = await openApi(kept, { ...first, repo: 'web' })
  expect(await other.pageApi.comments('single')).toEqual([written('old')])
})

test('rejects an error reply instead of returning it as data', async () => {
  const { pageApi } = await openApi({})
  vi.stubGlobal('fetch', async () => Response.json({ error: 'Unknown session.' }, { status: 404 }))
  await expect(pageApi.comments('a')).rejects.toThrow('Unknown session.')
  await expect(pageApi.analysis('a')).rejects.toThrow('Unknown session.')
  expect(await pageApi.atlas()).toBe(null)
})
