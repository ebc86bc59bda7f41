import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { idOf, scratchHome, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { keepingTexts } from './source-text.ts'

scratchHome()

test('reads unchanged files as committed, even if they have been edited since', () => {
  const repo = scratchRepo({ 'a.ts': 'before', 'gone.ts': 'gone' })
  const blobs = new Map(['a.ts', 'gone.ts'].map((path) => [path, idOf(repo, `HEAD:${path}`)]))
  const blobAt = (path: string) => blobs.get(path)
  const read = keepingTexts(repo, new Map(), { room: 1000, blobAt, since: Date.now() })
  writeFiles(repo, { 'a.ts': 'now' })
  rmSync(join(repo, 'gone.ts'))
  expect(['a.ts', 'gone.ts'].map(read)).toEqual(['before', 'gone'])
})
