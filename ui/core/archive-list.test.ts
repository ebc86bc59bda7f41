import { expect, onTestFinished, test, vi } from 'vitest'
import { takeArchiveList } from './archive-list.ts'
import { archivedChanges } from './state/state.ts'

test('sends the archive of an older version to the engine once', async () => {
  onTestFinished(() => void vi.unstubAllGlobals())
  const kept = new Map([['quillmap-archived', '{"a":{"at":1}}']])
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    removeItem: (key: string) => kept.delete(key),
  })
  const fetch = vi.fn(async () => Response.json({ ok: true }))
  vi.stubGlobal('fetch', fetch)
  takeArchiveList({})
  takeArchiveList({})
  expect([[...archivedChanges.keys()], fetch.mock.calls.length, kept.size]).toEqual([['a'], 1, 0])
})
