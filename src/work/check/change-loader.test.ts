import { expect, test } from 'vitest'
import type { AgentSession } from '../../../common/records/agents.ts'
import { codexSession } from '../../../test/support/page/work-item.ts'
import { ChangeLoader, olderChanges } from './change-loader.ts'

/** Seven changes of a repository, "w1" being the newest. */
const works = (repo = '/r') =>
  [1, 2, 3, 4, 5, 6, 7].map((n) => ({
    id: `w${n}`,
    repo,
    active: true,
    touchedAt: 100 - n,
    workKey: `k${n}`,
    agents: [] as AgentSession[],
  }))
const wanted = { archived: {}, added: new Set<string>(), onScreen: new Set<string>() }
const archived = (key?: string) => ({ at: 1, sig: null, branch: 'b', ...(key && { key }) })

test('analyzes the five newest changes of a repository, and older ones that are open, added or in progress', () => {
  expect([...olderChanges(works(), wanted)]).toEqual(['w6', 'w7'])
  expect([...olderChanges(works(), { ...wanted, added: new Set(['w6']), onScreen: new Set(['w7']) })]).toEqual([])

  const [w1, ...others] = works()
  const inactive = [{ ...w1!, active: false }, ...others]
  const review = [{ ...w1!, review: { input: '1', label: 'PR #1' } }, ...others]
  for (const six of [inactive, review]) expect([...olderChanges(six, wanted)]).toEqual(['w7'])

  const busy = works()
  busy[5]!.agents = [codexSession({ state: 'working', elsewhere: '/other' })]
  busy[6]!.agents = [codexSession({ state: 'working' })]
  expect([...olderChanges(busy, wanted)]).toEqual(['w6'])
  busy[6]!.agents = [codexSession({ lastSeen: 1000 })]
  expect([...olderChanges(busy, wanted)]).toEqual(['w5', 'w6'])
})

test("an archived change doesn't make another one load, and returns once it is edited", () => {
  expect([...olderChanges(works(), { ...wanted, archived: { w1: archived('k1') } })]).toEqual(['w1', 'w6', 'w7'])
  expect([...olderChanges(works(), { ...wanted, archived: { w1: archived() } })]).toEqual(['w1', 'w6', 'w7'])
  expect([...olderChanges(works(), { ...wanted, archived: { w1: archived('before') } })]).toEqual(['w6', 'w7'])
})

test('postpones all changes until the newest are known, and older ones until they are opened', () => {
  const read: string[] = []
  const loader = new ChangeLoader((id) => read.push(id))
  for (const { id } of works()) loader.load(id)
  expect(read).toEqual([])
  expect([loader.sort(works(), new Set()), loader.sort(works(), new Set())]).toEqual([true, false])
  expect(read).toEqual(['w1', 'w2', 'w3', 'w4', 'w5'])

  loader.load('w7')
  loader.sort(works(), new Set(['w7']))
  loader.load('w1')
  expect(read.slice(5)).toEqual(['w7', 'w1'])
})
