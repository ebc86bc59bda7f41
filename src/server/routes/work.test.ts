import { expect, test } from 'vitest'
import type { ChangesReply } from '../../../common/records/work.ts'
import { startEngine } from '../../../test/support/engine.ts'
import { scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { changeIdOf } from '../../base/change-id.ts'
import { loadAdded } from '../../work/change/added-work.ts'

test("saves the user's marks by change, and returns them with the list", async () => {
  const engine = await startEngine()
  const marks = async () => {
    const [, { archived, viewed, dismissed }] = (await engine.call('/api/sessions')) as [number, ChangesReply]
    return { archived, viewed, dismissed }
  }
  const entry = { at: 1, sig: null, branch: 'task' }
  await engine.call('/api/added-work', { ids: ['a', 'b', 7, 'c'.repeat(100)], on: true })
  expect([...loadAdded()]).toEqual(['a', 'b'])
  await engine.call('/api/archive', { archived: { a: entry } })
  await engine.call('/api/viewed', { session: 'a', files: { 'x.ts': 'h1', 'y.ts': 5 } })
  expect(await engine.call('/api/dismissed', { session: 'a', keys: ['k', null] })).toEqual([200, { ok: true }])
  expect(await marks()).toEqual({ archived: { a: entry }, viewed: { a: { 'x.ts': 'h1' } }, dismissed: { a: ['k'] } })
  // Archiving a change undoes that it was added.
  expect([...loadAdded()]).toEqual(['b'])

  await engine.call('/api/viewed', { session: 'a', files: {} })
  await engine.call('/api/dismissed', { session: 'a', keys: [] })
  // An object has a member with this name, too.
  expect(await engine.call('/api/dismissed', { session: 'constructor', keys: [] })).toEqual([200, { ok: true }])
  expect(await marks()).toEqual({ archived: { a: entry }, viewed: {}, dismissed: {} })
})

test('keeps the marks of two pages that save them at the same time', async () => {
  const engine = await startEngine()
  const { body } = await engine.ask('/api/events')
  const events = body!.pipeThrough(new TextDecoderStream()).getReader()
  const entry = { at: 1, sig: null, branch: 'task' }
  for (const name of ['a', 'b']) {
    const source = { changed: [name], page: name }
    await engine.call('/api/archive', { archived: { [name]: entry }, ...source })
    await engine.call('/api/viewed', { session: 's', files: { [name]: 'h' }, ...source })
    await engine.call('/api/dismissed', { session: 's', keys: [name], ...source })
  }
  await engine.call('/api/viewed', { session: 's', files: { b: 'h' }, changed: ['a'], page: 'a' })
  const [, { archived, viewed, dismissed }] = (await engine.call('/api/sessions')) as [number, ChangesReply]
  expect({ archived, viewed, dismissed }).toEqual({
    archived: { a: entry, b: entry },
    viewed: { s: { b: 'h' } },
    dismissed: { s: ['a', 'b'] },
  })
  // The second page doesn't have the marks of the first one yet, so it must not ignore the event.
  let text = ''
  while (!text.includes('"viewed":{"s":{"a":"h","b":"h"}}')) text += (await events.read()).value
  await events.cancel()
  expect(text).toContain('data: {"viewed":{"s":{"a":"h","b":"h"}}}')
})

test.each([
  ['/api/archive', { archived: null }, 'Expected { archived: { [sessionId]: info } }.'],
  ['/api/added-work', { ids: ['a'] }, 'Expected { ids: string[], on: boolean }.'],
  ['/api/viewed', { session: 'a', files: [] }, 'Expected { session, files: { [path]: hash } }.'],
  ['/api/dismissed', { session: 'a' }, 'Expected { session, keys: string[] }.'],
])('says what %s expects', async (path, data, error) => {
  const engine = await startEngine()
  expect(await engine.call(path, data)).toEqual([400, { error }])
  expect((await engine.ask(path)).status).toBe(404)
})

test('tells an agent which change its folder belongs to', async () => {
  const repo = scratchRepo({ 'src/a.txt': 'a\n' })
  const engine = await startEngine({ repos: [repo] })
  const notify = (cwd: string) => engine.call('/api/notify?agent=codex', { cwd })
  expect(await notify(`${repo}/src`)).toEqual([200, { ok: true, session: changeIdOf(repo) }])
  expect(await notify('/')).toEqual([200, { ok: true, session: null }])

  writeFiles(repo, { 'src/a.txt': 'b\n' })
  const checked = async () => (await engine.call('/api/sessions/checked'))[1]
  const change = { id: changeIdOf(repo), agent: 'Codex', changed: 1 }
  await expect.poll(checked).toMatchObject({ sessions: [change] })
})
