import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scratchRepo, writeFiles } from '../../test/support/scratch.ts'
import { add } from '../comments/comments.ts'
import { Workspace } from '../work/workspace.ts'
import { pollComments } from './comment-poll.ts'

test('pages hear of comments that somebody wrote, once for what was written together', async () => {
  const path = scratchRepo({ 'a.txt': 'a\n' })
  writeFiles(path, { 'a.txt': 'b\n' })
  const ws = new Workspace({ persist: false, repos: [path] })
  onTestFinished(() => ws.stop())
  await ws.tick()
  const send = vi.fn()
  const poll = pollComments({ ws, send, persist: false, usage: { capture() {} } }, 50)
  onTestFinished(() => clearInterval(poll))
  await sleep(120)
  expect(send).not.toHaveBeenCalled()
  add(path, { text: 'One' })
  add(path, { text: 'Two' })
  await vi.waitFor(() => expect(send).toHaveBeenCalledWith('comments', { session: ws.list()[0]?.id }))
  await sleep(120)
  expect(send).toHaveBeenCalledOnce()
})
