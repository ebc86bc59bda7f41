import { rmSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { expect, test, vi } from 'vitest'
import { scratchFolder } from '../../../test/support/scratch.ts'
import type { AgentsHost } from '../../agents/runs/agents-host.ts'
import { commentFile, saveComments } from '../../comments/comment-file.ts'
import { createCommentPoll } from './comment-poll.ts'

test('reports every change of a comment file once, and compares answers the first time too', async () => {
  const path = scratchFolder()
  const changes = new Map([
    // A branch may contain a file where our folder should be.
    ['odd', { id: 'odd', path: fileURLToPath(import.meta.url), base: 'HEAD', active: true }],
    ['a', { id: 'a', path, base: 'HEAD', active: true }],
  ])
  const told: string[] = []
  const host = {
    tracker: { changes, emit: (event: string) => told.push(event) },
    send: (event: string, data: object) => told.push(`${event} ${JSON.stringify(data)}`),
  } as unknown as AgentsHost
  const noteChanges = vi.fn(async () => {})
  const poll = createCommentPoll(host, noteChanges)

  await poll()
  expect(told).toEqual([])
  expect(noteChanges).toHaveBeenCalledWith(path, 'HEAD')
  for (const change of [() => saveComments(path, []), () => saveComments(path, []), () => rmSync(commentFile(path))]) {
    change()
    await poll()
    await poll()
    expect(told.splice(0)).toEqual(['comments {"session":"a"}', 'sessions'])
  }
  expect(noteChanges).toHaveBeenCalledTimes(5)
})
