import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startEngine } from '../../../test/support/engine.ts'
import { scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { home } from '../../base/state/home.ts'
import { assetType, byteRange } from './assets.ts'

test('imports an attachment from its worktree, and supports range requests', async () => {
  const name = `${'0123456789abcdef'}.mp4`
  const repo = scratchRepo({ 'a.txt': 'a\n' })
  writeFiles(repo, { [join('.quillmap/assets', name)]: '0123456789', 'a.txt': 'b\n' })
  const engine = await startEngine({ repos: [repo] })
  await engine.tracker.whenChecked()

  const part = await engine.ask(`/api/assets/${name}`, { headers: { range: 'bytes=4-6' } })
  expect([part.status, part.headers.get('content-range'), await part.text()]).toEqual([206, 'bytes 4-6/10', '456'])
  expect(existsSync(home('assets', name))).toBe(true)
  const whole = await engine.ask(`/api/assets/${name}`)
  expect([whole.headers.get('content-type'), await whole.text()]).toEqual(['video/mp4', '0123456789'])
  expect((await engine.ask(`/api/assets/${name}`, { headers: { range: 'bytes=10-' } })).status).toBe(416)

  const unknown = await engine.ask(`/api/assets/a${name}`)
  expect([unknown.status, await unknown.text()]).toEqual([404, ''])
  expect(await engine.call('/api/assets/open', { name: '../server.json' })).toEqual([404, { error: 'No such image.' }])
})

test.each([
  ['bytes=0-', { start: 0, end: 999 }],
  ['bytes=-100', { start: 900, end: 999 }],
  ['bytes=-5000', { start: 0, end: 999 }],
  ['bytes=500-2000', { start: 500, end: 999 }],
  ['bytes=1000-', 'none'],
  ['bytes=-0', 'none'],
  ['bytes=7-6', 'none'],
  ['bytes=0-1,5-9', undefined],
  ['bytes=-', undefined],
  [undefined, undefined],
])('resolves the range %s of 1000 bytes to %o', (header, range) => {
  expect(byteRange(header, 1000)).toEqual(range)
})

test('accepts only attachment names of a hash and a known extension', () => {
  const hash = '0123456789abcdef'
  expect(assetType(`${hash}.mov`)).toBe('video/quicktime')
  for (const name of [`${hash}.svg`, `${hash}.constructor`, `${hash.slice(1)}.png`, `${hash.toUpperCase()}.png`]) {
    expect(assetType(name)).toBeUndefined()
  }
})
