import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { scratchFolder, scratchRepo, scratchWorktree, writeFiles } from '../../../test/support/scratch.ts'
import { readComments } from '../../comments/comment-file.ts'
import { add } from '../../comments/comments.ts'
import { readArgs } from '../arguments/args.ts'
import { ask, reply, resolve, share } from './comments.ts'

const log = vi.spyOn(console, 'log').mockImplementation(() => {})
beforeEach(() => void log.mockClear())

const args = (...words: string[]) => readArgs(['command', ...words], {})

test('stores the attachments of an answer once, and nothing if one of them is missing', async () => {
  const repo = scratchRepo({})
  const folder = scratchFolder()
  writeFiles(folder, { 'run.mp4': 'film', 'page.png': 'picture' })
  const [video, image] = [join(folder, 'run.mp4'), join(folder, 'page.png')]
  const { id } = add(repo, { text: 'Why?' })
  await expect(reply(args(id, repo, '--note', 'See', '--image', join(folder, 'none.png')))).rejects.toThrow('none.png')
  expect(readComments(repo)[0]?.turns).toBeUndefined()
  await reply(args(id, repo, '--note', `See ${video}`, '--image', `${image}::After`, '--image', video))
  const images = [{ name: 'page.png', caption: 'After' }, { name: 'run.mp4' }]
  expect(readComments(repo)).toMatchObject([{ status: 'open', turns: [{ by: 'agent', kind: 'reply', images }] }])
  expect(log).toHaveBeenCalledWith(`replied to [${id}] Why?`)
  await expect(resolve(args('abcdef', repo))).rejects.toThrow('no comment abcdef')
  await expect(reply(args(id, repo))).rejects.toThrow('usage: quillmap reply')
  expect(readComments(repo)).toMatchObject([{ status: 'open' }])
})

test('finds a comment in another worktree of the repository', async () => {
  const repo = scratchRepo({})
  const task = scratchWorktree(repo)
  const { id } = add(task, { text: 'Why?' })
  const folder = vi.spyOn(process, 'cwd').mockReturnValue(repo)
  onTestFinished(() => folder.mockRestore())
  await reply(args(id, '--note', 'So'))
  expect(readComments(task)).toMatchObject([{ turns: [{ text: 'So' }] }])
  await expect(reply(args(id, repo, '--note', 'So'))).rejects.toThrow(`no comment ${id}`)
})

test.each([
  [['--file', 'a.ts:12:3'], { file: 'a.ts', line: 12 }],
  [['--file', 'a.ts:0'], { file: 'a.ts' }],
  [[], { label: 'This change' }],
])('links what is shared with %j to %o', async (words, target) => {
  const repo = scratchRepo({})
  await share(args(repo, '--note', 'Look', ...words))
  const [comment] = readComments(repo)
  expect(comment?.target).toEqual(target)
  expect(log).toHaveBeenCalledWith(`shared [${comment?.id}]`)
  await expect(share(args(repo))).rejects.toThrow('nothing to share')
})

test('asks the user a question with options', async () => {
  const repo = scratchRepo({})
  await ask(args(repo, '--question', 'Which?', '--option', 'A::the first', '--option', 'B'))
  const questions = [{ text: 'Which?', options: [{ label: 'A', description: 'the first' }, { label: 'B' }] }]
  expect(readComments(repo)).toMatchObject([{ source: { kind: 'ask', via: 'cli', questions } }])
  await expect(ask(args(repo))).rejects.toThrow('usage: quillmap ask')
})
