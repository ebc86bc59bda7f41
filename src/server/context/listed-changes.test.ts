import { expect, test } from 'vitest'
import type { Comment } from '../../../common/records/comments.ts'
import type { ChangeInfo } from '../../../common/records/work.ts'
import { scratchFolder, writeFiles } from '../../../test/support/scratch.ts'
import { commentFile, saveComments } from '../../comments/comment-file.ts'
import { type ListNeeds, listedChanges } from './listed-changes.ts'

const needs: ListNeeds = {
  answersSince: '2024-01-02',
  agents: {
    isAsking: () => true,
    isListed: (agent) => agent.state === 'working',
    isSendHeld: (id) => id === 'a',
    sendFailure: () => 'Too long.',
  },
  texts: {
    riskCounts: () => ({ risks: { must: 1, check: 0 } }),
    storyProgress: () => ({ storyWaiting: { until: 5, reason: 'gap' } }),
  },
}

const answered = (id: string, status: Comment['status'], at: string): Comment => ({
  id,
  text: '',
  target: {},
  status,
  createdAt: '',
  turns: [{ by: 'agent', text: '', at, kind: 'reply' }],
})

test('lists a change with the state of its comments, story and agents', () => {
  const path = scratchFolder()
  const agents = [{ state: 'working' }, { state: 'idle' }]
  const list = () => listedChanges([{ id: 'a', path, agents } as ChangeInfo], needs)[0]
  const counts = { openComments: 0, openAsks: 0, newAnswers: 0, newAnswersResolved: false }
  expect(list()).toMatchObject({
    ...counts,
    agents: [{ state: 'working', asks: true }],
    risks: { must: 1 },
    storyWaiting: { until: 5, reason: 'gap' },
    sendHeld: true,
    sendFailure: 'Too long.',
  })

  writeFiles(path, { '.quillmap/comments.json': '[{' })
  expect(list()).toMatchObject({ ...counts, damagedComments: commentFile(path) })
  const resolved = [answered('1', 'resolved', '2024-01-01'), answered('2', 'resolved', '2024-01-03')]
  saveComments(path, resolved)
  expect(list()).toMatchObject({ ...counts, newAnswers: 1, newAnswersResolved: true })
  expect(list()?.damagedComments).toBeUndefined()
  saveComments(path, [...resolved, answered('3', 'open', '2024-01-03')])
  expect(list()).toMatchObject({ ...counts, openComments: 1, newAnswers: 2, newAnswersResolved: false })
})
