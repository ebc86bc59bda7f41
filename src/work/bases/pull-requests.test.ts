import { expect, test, vi } from 'vitest'
import { playProgram } from '../../../test/support/programs.ts'
import { scratchFolder } from '../../../test/support/scratch.ts'
import { PullRequests, parsePr } from './pull-requests.ts'

const answer = {
  number: 7,
  title: 'Pay later',
  url: 'https://example.com/7',
  state: 'OPEN',
  isDraft: false,
  closedAt: null,
  reviewRequests: [{ login: 'ada' }, { slug: 'a-team' }],
  baseRefName: 'release',
}
const pr = { number: 7, title: 'Pay later', url: 'https://example.com/7', state: 'OPEN', draft: false, base: 'release' }

test("reads a pull request, and whether the user's review is requested", () => {
  const text = JSON.stringify(answer)
  expect(parsePr(text, 'ada')).toEqual({ ...pr, reviewRequested: true })
  expect([parsePr(text, 'bob'), parsePr(text, '')]).toEqual([pr, pr])
  const closed = JSON.stringify({ ...answer, state: 'MERGED', closedAt: '1970-01-01T00:00:05Z' })
  expect(parsePr(closed, '')).toEqual({ ...pr, state: 'MERGED', closedAt: 5000 })
  expect([parsePr('', ''), parsePr('no pull requests found', ''), parsePr('null', '')]).toEqual([null, null, null])
})

test('looks up each branch once, four at a time, and reports only changes', async () => {
  const calls = playProgram(
    'gh',
    `const [, , branch] = process.argv.slice(2)
     if (branch === 'none') process.exit(1)
     console.log(process.argv[2] === 'api' ? 'bob' : ${JSON.stringify(JSON.stringify(answer))})`,
  )
  const onChange = vi.fn()
  const prs = new PullRequests(onChange)
  const folder = scratchFolder()
  const branches = ['-x', 'none', 'a', 'a', 'b', 'c', 'd']
  for (const branch of branches) prs.lookUp('/repo', folder, branch)
  await expect.poll(() => onChange).toHaveBeenCalledTimes(3)
  expect(branches.map((branch) => prs.of('/repo', branch))).toEqual([null, null, pr, pr, pr, pr, null])

  await expect.poll(calls).toHaveLength(5)
  for (const branch of ['none', 'a']) prs.lookUp('/repo', folder, branch)
  prs.lookUp('/repo', folder, 'd')
  await expect.poll(() => onChange).toHaveBeenCalledTimes(4)
  const asked = calls().map(({ args }) => (args[0] === 'api' ? 'login' : args[2]))
  expect(asked.sort()).toEqual(['a', 'b', 'c', 'd', 'login', 'none'])
})
