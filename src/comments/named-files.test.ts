import { existsSync, rmSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import type { Comment } from '../../common/records/comments.ts'
import { scratchFolder, writeFiles } from '../../test/support/scratch.ts'
import { home } from '../base/state/home.ts'
import { videoPaths, withNamedVideos } from './named-files.ts'

test('finds the videos that a text mentions, except in protected folders', () => {
  const folder = scratchFolder()
  writeFiles(folder, { 'a.mp4': '', 'b.webm': '' })
  writeFiles(homedir(), { 'c.mov': '', 'Desktop/d.mov': '' })
  const [a, b] = [join(folder, 'a.mp4'), join(folder, 'b.webm')]
  const text = `See file://${a}, (${b}) and \`~/c.mov\`.\n${a} ~/Desktop/d.mov x${b} /gone.mp4 ${a}x`
  expect(videoPaths(text)).toEqual([a, b, join(homedir(), 'c.mov')])
})

test('attaches videos that an agent has only mentioned, once', async () => {
  const folder = scratchFolder()
  writeFiles(folder, { 'a.mp4': 'a', 'b.mp4': 'b' })
  const [a, b] = [join(folder, 'a.mp4'), join(folder, 'b.mp4')]
  const images = [{ hash: '', ext: 'mp4' as const, name: basename(b) }]
  const comment: Comment = {
    id: 'a',
    text: a,
    target: {},
    status: 'open',
    createdAt: '',
    turns: [
      { by: 'agent', text: `${a} and ${b}`, at: '', kind: 'reply', images },
      { by: 'you', text: a, at: '', kind: 'message' },
    ],
  }
  const shown = async () =>
    (await withNamedVideos([comment]))[0]?.turns?.map((turn) => turn.images?.map(({ name }) => name))
  expect(await shown()).toEqual([['b.mp4', 'a.mp4'], undefined])
  rmSync(home('assets'), { recursive: true })
  expect(await shown()).toEqual([['b.mp4', 'a.mp4'], undefined])
  expect(existsSync(home('assets'))).toBe(false)
  expect(comment.turns?.[0]?.images).toHaveLength(1)
})
