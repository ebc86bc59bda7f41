import { mkdirSync, readFileSync, symlinkSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { Atlas } from '../../../common/records/atlas.ts'
import { startEngine } from '../../../test/support/engine.ts'
import { scratchFolder, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import type { UsageEvents } from '../../account/usage/usage-events.ts'

test('adds a project by any folder in it, removes it, and adds it again', async () => {
  const capture = vi.fn(() => true)
  const engine = await startEngine({ usage: { capture, flush: async () => {} } as unknown as UsageEvents })
  const repo = scratchRepo({ 'src/deep/a.txt': 'a\n' }, { folder: join(homedir(), 'shop') })
  writeFiles(repo, { 'src/deep/a.txt': 'b\n' })
  const listed = async () => (await engine.call('/api/sessions/checked'))[1]

  expect(await engine.call('/api/repos', { path: ' ~/shop/src/deep ' })).toEqual([
    200,
    { repo, name: 'shop', already: false },
  ])
  expect(await listed()).toMatchObject({ sessions: [{ repoPath: repo }] })
  mkdirSync(join(repo, 'two words'))
  for (const path of [repo, `"${repo}"`, "'~/shop'", `${repo}/two\\ words`])
    expect(await engine.call('/api/repos', { path })).toMatchObject([200, { already: true }])
  expect(await engine.call('/api/repos/remove', { repo })).toEqual([200, { ok: true }])
  expect(await listed()).toEqual({ sessions: [] })
  expect(await engine.call('/api/repos/remove', { repo })).toEqual([400, { error: 'Not a watched project.' }])
  await engine.call('/api/repos', { path: repo })
  expect(await listed()).toMatchObject({ sessions: [{ repoPath: repo }] })
  expect(capture.mock.calls.filter(([event]: unknown[]) => event === 'project added')).toHaveLength(2)

  const refusals = [
    ['shop', 'Pick a folder that exists on this computer.'],
    ['~shop', 'Pick a folder that exists on this computer.'],
    [scratchFolder(), "That folder isn't a git repository."],
  ]
  for (const [path, error] of refusals) expect(await engine.call('/api/repos', { path })).toEqual([400, { error }])
})

test('serves only files of watched repositories', async () => {
  const outside = scratchRepo({ 'private.txt': 'private\n' })
  const repo = scratchRepo({ 'a.txt': 'a\r\nb' })
  symlinkSync(join(outside, 'private.txt'), join(repo, 'link.txt'))
  const engine = await startEngine({ repos: [repo], persist: false })
  const source = (path: string) => engine.call(`/api/repo-source?path=${path}`)
  expect(await source('a.txt')).toEqual([200, { lines: ['a\r', 'b'] }])
  expect(await source('link.txt')).toEqual([200, { lines: [''] }])
  for (const path of ['', `../${basename(outside)}/private.txt`, `${outside}/private.txt`, 'none.txt']) {
    expect(await source(path)).toEqual([404, { error: 'Not a file in this repository.' }])
  }
  for (const path of ['/api/atlas', '/api/repo-source']) {
    const answer = await engine.call(`${path}?path=private.txt&repo=${outside}`)
    expect(answer).toEqual([404, { error: 'Not a watched repository.' }])
  }
  expect(await engine.call('/api/atlas?s=unknown')).toMatchObject([200, { repo: basename(repo) }])
})

test('saves a suggested profile, but never replaces an existing one', async () => {
  const engine = await startEngine({ repos: [scratchRepo({})], persist: false })
  const atlas = vi.spyOn(engine.tracker, 'atlasFor')
  const save = (found: Partial<Atlas>) => {
    atlas.mockResolvedValueOnce(found as Atlas)
    return engine.call('/api/profile', {})
  }
  const suggestedProfile = { profile: { agentCommand: 'my-agent' }, reasons: [] }
  expect(await save({ profileSource: '/x/.quillmap.json', suggestedProfile })).toEqual([
    409,
    { error: 'This repo already has a profile (/x/.quillmap.json).' },
  ])
  expect(await save({})).toEqual([400, { error: 'Nothing to suggest for this repo.' }])
  const [status, answer] = await save({ suggestedProfile })
  expect(status).toBe(200)
  expect(readFileSync((answer as { file: string }).file, 'utf8')).toBe('{\n  "agentCommand": "my-agent"\n}')
})
