import { rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startEngine } from '../../../test/support/engine.ts'
import { playProgram } from '../../../test/support/programs.ts'
import { runGit, scratchFolder, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { changeIdOf } from '../../base/change-id.ts'

/** Starts an engine and waits until it has analyzed a repository with uncommitted changes. */
async function start(files: Record<string, string>, changes: Record<string, string>) {
  const repo = scratchRepo(files)
  writeFiles(repo, changes)
  const engine = await startEngine({ repos: [repo], agent: 'my-agent' })
  await engine.tracker.whenAnalyzed(changeIdOf(repo))
  const call = (path: string, data?: object) =>
    engine.call(`${path}${path.includes('?') ? '&' : '?'}s=${changeIdOf(repo)}`, data)
  return { engine, repo, call }
}

test('serves the analysis and the files in it', async () => {
  const { call } = await start({ 'a.txt': 'a\n', 'rest.txt': 'rest\n' }, { 'a.txt': 'b\n' })
  expect(await call('/api/analysis')).toMatchObject([200, { version: 1, agentCommand: 'my-agent', files: [{}] }])
  expect(await call('/api/file?path=a.txt')).toEqual([200, { path: 'a.txt', lines: ['b', ''] }])
  expect(await call('/api/file?path=rest.txt')).toEqual([404, { error: 'Not a file in this diff.' }])
})

test('serves any file that git lists, but none outside the worktree', async () => {
  const { repo, call } = await start(
    { 'rest.txt': 'rest\n', '.gitignore': 'secret\n' },
    {
      secret: 'x',
      'a.txt': 'a',
      'a.ts': 'export function added() {}\n',
    },
  )
  const outside = join(scratchFolder(), 'private.txt')
  writeFiles(repo, { 'large.txt': 'x'.repeat(2_000_001) })
  writeFiles(join(outside, '..'), { 'private.txt': 'private' })
  symlinkSync(outside, join(repo, 'link.txt'))
  symlinkSync('loop.txt', join(repo, 'loop.txt'))
  expect(await call('/api/source?path=rest.txt')).toEqual([200, { path: 'rest.txt', lines: ['rest', ''] }])
  expect(await call('/api/source?path=link.txt')).toEqual([200, { path: 'link.txt', lines: [''] }])
  expect(await call('/api/source?path=loop.txt')).toEqual([200, { path: 'loop.txt', lines: [''] }])
  expect(await call('/api/source?path=large.txt')).toEqual([413, { error: 'File too large to show.' }])
  for (const path of ['secret', '../private.txt', outside]) {
    expect(await call(`/api/source?path=${path}`)).toEqual([404, { error: 'Not a file in this worktree.' }])
  }

  const definition = await call('/api/definition?path=a.ts&name=added')
  expect(definition).toMatchObject([200, { definition: { file: 'a.ts', line: 1 } }])

  const paths = ['/elsewhere/checkout/rest.txt', 'http://localhost:3000/a.txt?v=2', 'none.txt', '']
  expect(await call('/api/refs', { paths })).toEqual([
    200,
    { paths: { [paths[0]!]: 'rest.txt', [paths[1]!]: 'a.txt', 'none.txt': null } },
  ])

  // A file that an agent has just created is found as soon as the analysis contains it.
  writeFiles(repo, { 'none.txt': 'new' })
  await expect.poll(async () => JSON.stringify(await call('/api/analysis'))).toContain('none.txt')
  expect(await call('/api/refs', { paths: ['none.txt'] })).toEqual([200, { paths: { 'none.txt': 'none.txt' } }])
})

test('shows what has changed in a file since it was viewed', async () => {
  const { repo, call, engine } = await start({ 'a.txt': 'one\n', 'b.txt': 'b\n' }, { 'a.txt': 'two\n', 'b.txt': 'c\n' })
  // A diff program that the user configured would print something else.
  runGit(repo, 'config', 'diff.external', 'true')
  const since = () => call('/api/since?path=a.txt')
  const view = (hash: string) => engine.call('/api/viewed', { session: changeIdOf(repo), files: { 'a.txt': hash } })
  expect(await since()).toEqual([200, { hunks: null }])

  await view('1')
  expect(await since()).toEqual([200, { hunks: [], at: expect.stringMatching(/^\d+$/) }])
  writeFiles(repo, { 'a.txt': 'two\nthree\n' })
  const added = { t: '+', text: 'three', newNo: 2 }
  expect(await since()).toMatchObject([200, { hunks: [{ lines: [{ text: 'two' }, added] }] }])
  // The page doesn't show the new line yet, so the user hasn't seen it.
  await view('1')
  expect(await since()).toMatchObject([200, { hunks: [{ lines: [{ text: 'two' }, added] }] }])
  await engine.tracker.whenAnalyzed(changeIdOf(repo))
  await view('2')
  expect(await since()).toMatchObject([200, { hunks: [] }])
  rmSync(join(repo, 'a.txt'))
  expect(await since()).toMatchObject([200, { hunks: [{ lines: [{ t: '-' }, { t: '-' }] }] }])
})

test('opens a file at a line in the editor', async () => {
  const calls = playProgram('code')
  const { repo, call } = await start({ 'a.txt': 'a\n' }, { 'a.txt': 'b\n' })
  writeFiles(process.env.QUILLMAP_HOME!, { 'config.json': '{"editor":"code"}' })
  expect(await call('/api/open', { file: 'a.txt', line: 3 })).toEqual([200, { ok: true, editor: 'code' }])
  expect(await call('/api/open', { file: '../a.txt' })).toEqual([400, { error: 'Not a file in this worktree.' }])
  await expect.poll(calls).toMatchObject([{ args: [repo, '-g', `${repo}/a.txt:3`] }])
})

test('opens the folder if there is no editor, never a file that the system might run', async () => {
  const calls = playProgram(process.platform === 'darwin' ? 'open' : 'xdg-open')
  const { repo, call } = await start({ 'a.txt': 'a\n' }, { 'tools/run.command': '#!/bin/sh\n' })
  writeFiles(process.env.QUILLMAP_HOME!, { 'config.json': '{"editor":"system"}' })
  expect(await call('/api/open', { file: 'tools/run.command' })).toEqual([200, { ok: true, editor: 'the default app' }])
  await expect.poll(calls).toMatchObject([{ args: [`${repo}/tools`] }])
})

test('accepts only a base from the list', async () => {
  const { repo, call } = await start({ 'a.txt': 'a\n' }, { 'a.txt': 'b\n' })
  runGit(repo, 'branch', 'other')
  const [, { options }] = (await call('/api/base-options')) as [number, { options: { ref: string }[] }]
  expect(await call('/api/base', { ref: 'nothing' })).toEqual([400, { error: 'Not a base this worktree can use.' }])
  expect(await call('/api/base', { ref: options[0]!.ref })).toEqual([200, { ok: true }])
  await expect.poll(() => call('/api/base-options')).toMatchObject([200, { picked: true }])
  await call('/api/base', { ref: null })
  await expect.poll(() => call('/api/base-options')).toMatchObject([200, { picked: false }])
})
