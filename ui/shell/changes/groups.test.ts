import { expect, test } from 'vitest'
import type { AgentSession } from '../../../common/records/agents.ts'
import type { PrInfo, WorkItem } from '../../../common/records/work.ts'
import { workItem } from '../../../test/support/page/work-item.ts'
import { groupChanges, groupOf } from './groups.ts'

const summary = { ...workItem('a').summary!, filesChanged: 0 }
const agents = (state: AgentSession['state']) => [{ state } as AgentSession]
const review = { input: '#7', label: 'PR #7' }

/** Returns the ids in the list's order. Those of stacked changes start with ">". */
function listed(changes: WorkItem[], needing: string[] = []): string {
  const { main, empty } = groupChanges(changes, (change) => groupOf(change, needing.includes(change.id)))
  const ids = (rows: typeof main) => rows.map(({ change, stacked }) => (stacked ? `>${change.id}` : change.id))
  return [...ids(main), '|', ...ids(empty)].join(' ')
}

test('lists waiting changes first, then those in progress, and empty worktrees last', () => {
  const changes = [
    workItem('bare', { summary }),
    workItem('new', { summary: null, changed: 0, ahead: 0 }),
    workItem('ahead', { summary: null, changed: 0 }),
    workItem('pr', { summary, pr: {} as PrInfo }),
    workItem('review', { summary, review, agents: agents('working') }),
    workItem('idle', { summary, agents: agents('idle') }),
    workItem('works', { agents: agents('working') }),
    workItem('asks', { summary }),
  ]
  expect(listed(changes, ['asks'])).toBe('asks works idle ahead pr review | bare new')
})

test('lists a change after the one it is stacked on, and every change once', () => {
  const on = (id: string, parent: string) => workItem(id, { branch: id, stackedOn: parent })
  const first = workItem('first', { branch: 'first' })
  expect(listed([on('third', 'second'), first, on('second', 'first'), on('alone', 'gone')], ['third'])).toBe(
    'first >second >third alone |',
  )
  expect(listed([on('a', 'b'), on('b', 'a'), on('self', 'self')], ['b'])).toBe('b >a self |')
})
