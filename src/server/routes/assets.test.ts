import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startEngine } from '../../../test/support/engine.ts'
import { scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { home } from '../../base/state/home.ts'

test('an attachment that waits in its worktree is taken in, and served in parts', async () => {
  const name = `${'0123456789abcdef'}.mp4`
  const repo = scratchRepo({ 'a.txt': 'a\n' })
  writeFiles(repo, { [join('.quillmap/assets', name)]: '0123456789', 'a.txt': 'b\n' })
  const engine = await startEngine({ repos: [repo] })
  await engine.ws.whenChecked()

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
