import { expect, test } from 'vitest'
import type { PageNote } from '../../../common/records/page-notes.ts'
import { startEngine } from '../../../test/support/engine.ts'
import { scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { readComments } from '../../comments/comment-file.ts'

test('keeps notes until they are sent as comments, with their place on the page and image', async () => {
  const repo = scratchRepo({ 'a.txt': 'a' })
  writeFiles(repo, { 'b.txt': 'b' })
  const { ask, call, tracker } = await startEngine({ repos: [repo], persist: false })
  await expect.poll(() => tracker.list()).toHaveLength(1)
  const s = `?s=${tracker.list()[0]!.id}`
  const page = { kind: 'area', url: 'http://localhost:3000/', unknown: 1 }
  const remove = async (id: string) => (await ask(`/api/notes/${id}${s}`, { method: 'DELETE' })).json()

  const noText = [400, { error: 'Write a note first.' }]
  expect(await call(`/api/notes${s}`, { page, text: ' ' })).toEqual(noText)
  expect(await call(`/api/notes${s}`, { page: { ...page, kind: 'other' }, text: 'a' })).toEqual(noText)
  expect(await call('/api/notes', { page, text: 'a' })).toEqual([400, { error: 'No such review.' }])
  expect(await call(`/api/notes/send${s}`, {})).toEqual([400, { error: 'No notes to send.' }])

  const crop = Buffer.alloc(9_000_000).toString('base64')
  const add = async (text: string, type: string) =>
    (await call(`/api/notes${s}`, { page, text, crop: `data:image/${type};base64,${crop}` }))[1] as PageNote
  const [first, second, third] = [await add(' Too big ', 'png'), await add('b', 'jpeg'), await add('c', 'png')]
  expect(first).toMatchObject({ text: 'Too big', image: { name: 'note.png' }, page: { kind: 'area' } })
  expect(first.page).not.toHaveProperty('unknown')
  expect(second).not.toHaveProperty('image')
  expect(await call(`/api/notes/${second.id}${s}`, { text: ' ' })).toEqual(noText)
  expect(await call(`/api/notes/${second.id}${s}`, { text: 'A typo ' })).toMatchObject([200, { text: 'A typo' }])
  expect(await call(`/api/notes/none${s}`, { text: 'a' })).toEqual([500, { error: 'no note none' }])
  expect([await remove(third.id), await remove('none')]).toEqual([{ ok: true }, { ok: true }])
  expect(await call(`/api/notes${s}`)).toMatchObject([200, [{ id: first.id }, { id: second.id }]])
  expect(await call('/api/notes')).toEqual([200, []])

  expect(await call(`/api/notes/send${s}`, { to: 'claude:1' })).toEqual([200, { ok: true, count: 2 }])
  expect(await call(`/api/notes${s}`)).toEqual([200, []])
  expect(readComments(repo)).toMatchObject([{ text: 'Too big', to: 'claude:1' }, { text: 'A typo' }])
})
