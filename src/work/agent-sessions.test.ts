import { expect, onTestFinished, test, vi } from 'vitest'
import { home } from '../base/state/home.ts'
import { readJson } from '../base/state/json-file.ts'
import { AgentSessions } from './agent-sessions.ts'

const A = { worktree: '/a', worktreeId: 'a' }
const B = { worktree: '/b', worktreeId: 'b' }
const DAY_MS = 24 * 60 * 60 * 1000
const talk = { kind: 'claude', sessionId: '1' } as const

function follow(persist = false) {
  const onChange = vi.fn()
  const agents = new AgentSessions({ persist, onChange })
  const states = () =>
    ['a', 'b'].map((id) =>
      agents.in(id).map(({ state, elsewhere }) => (elsewhere ? `${state}, now in ${elsewhere}` : state)),
    )
  return { agents, onChange, states }
}

test('lists a conversation where it works and where it worked before', () => {
  const { agents, states } = follow()
  agents.record({ ...talk, event: 'start' }, [A])
  expect(agents.in('a')).toMatchObject([{ key: 'claude:1', name: 'Claude Code', state: 'idle' }])
  agents.record({ ...talk, event: 'edit' }, [B, A])
  expect(states()).toEqual([['working, now in /b'], ['working']])
  agents.record({ ...talk, event: 'stop' }, [B])
  expect(states()).toEqual([[], ['idle']])
})

test('keeps an ended conversation, which can be resumed, unless a new one has replaced it', () => {
  const { agents, states } = follow()
  agents.record({ ...talk, event: 'prompt' }, [B, A])
  agents.record({ ...talk, event: 'end', reason: 'quit' }, [B])
  expect(states()).toEqual([['idle, now in /b'], ['idle']])
  agents.record({ ...talk, event: 'end', reason: 'clear' }, [B])
  expect(states()).toEqual([[], []])
})

test('closing a conversation neither makes it the latest nor adds it to other worktrees', () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const { agents } = follow()
  for (const sessionId of ['1', '2']) {
    vi.advanceTimersByTime(1000)
    agents.record({ ...talk, sessionId, event: 'stop' }, [A])
  }
  vi.advanceTimersByTime(1000)
  for (const sessionId of ['1', 'opened']) agents.record({ ...talk, sessionId, event: 'end', reason: 'quit' }, [A, B])
  expect([agents.in('a'), agents.in('b')].map((known) => known.map(({ key }) => key))).toEqual([
    ['claude:2', 'claude:1'],
    [],
  ])
})

test('treats a one-off run as a stranger where another conversation gets the comments', () => {
  const { agents } = follow()
  const script = { kind: 'claude', sessionId: '2', event: 'edit', isAside: true } as const
  expect(agents.isStranger(script, 'a')).toBe(false)
  agents.record({ ...talk, event: 'stop' }, [A])
  expect(agents.isStranger(script, 'a')).toBe(true)
  expect(agents.isStranger({ ...script, isAside: undefined }, 'a')).toBe(false)
  expect(agents.isStranger({ ...script, sessionId: '1' }, 'a')).toBe(false)
  expect(agents.isStranger(script, 'a', 'a')).toBe(false)
})

test('lists the conversation first that has made the current change, even if that was away', () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const { agents } = follow()
  const keys = () => ['a', 'b'].map((id) => agents.in(id).map(({ sessionId }) => sessionId))
  agents.record({ ...talk, event: 'edit' }, [A, B], 'b')
  vi.advanceTimersByTime(1)
  agents.record({ ...talk, sessionId: '2', event: 'prompt' }, [A, B])
  agents.record({ ...talk, event: 'stop' }, [A, B])
  vi.advanceTimersByTime(1)
  agents.record({ ...talk, sessionId: '2', event: 'stop' }, [A, B])
  expect(keys()).toEqual([
    ['2', '1'],
    ['1', '2'],
  ])
  agents.swapEdits('b', { before: 'one', now: 'two', until: Date.now() })
  expect(keys()).toEqual([
    ['2', '1'],
    ['2', '1'],
  ])
  agents.record({ ...talk, sessionId: '2', event: 'edit' }, [B], 'b')
  agents.record({ ...talk, event: 'stop' }, [A, B])
  agents.swapEdits('b', { before: 'two', now: 'one', until: Date.now() })
  expect(keys()[1]).toEqual(['1', '2'])
})

test('is working while its helpers run, and takes the parent of two successive hooks for its program', () => {
  const { agents } = follow()
  const after = (parent: number) => {
    const { state, pid } = agents.record({ ...talk, event: 'stop', goesOn: true, parent }, [A])
    return [state, pid]
  }
  // These processes don't exist, so nothing but their ids is known.
  const [shell, program] = [2 ** 30, 2 ** 30 + 1]
  expect([shell, program, program].map(after)).toEqual([
    ['working', undefined],
    ['working', undefined],
    ['working', program],
  ])
})

test('calls onChange only if something has changed', () => {
  const { agents, onChange, states } = follow()
  agents.record({ ...talk, event: 'prompt' }, [A])
  agents.recall('b', { kind: 'codex', sessionId: '2' })
  for (const key of ['claude:1', 'codex:2', 'cursor:3']) agents.setIdle(key)
  expect(states()).toEqual([['idle'], ['idle']])
  expect([agents.forget('codex:2'), agents.forget('codex:2')]).toEqual([true, false])
  expect(onChange).toHaveBeenCalledTimes(3)
})

test('keeps all conversations over a restart, but lists only those of the last day', () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const first = follow(true)
  first.agents.record({ ...talk, event: 'stop' }, [A])
  vi.setSystemTime(Date.now() + 25 * 3_600_000)
  first.agents.record({ ...talk, sessionId: '2', event: 'stop' }, [A])
  expect(
    follow(true)
      .agents.in('a')
      .map(({ key }) => key),
  ).toEqual(['claude:2'])
  expect(readJson(home('agents.json'), {})).toMatchObject({ a: [{ key: 'claude:1' }, { key: 'claude:2' }] })
})

test('still knows after days that the conversation that has made a change works elsewhere', () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const { agents, states } = follow()
  agents.record({ ...talk, event: 'edit' }, [A, B], 'b')
  vi.setSystemTime(Date.now() + 2 * DAY_MS)
  agents.recall('b', agents.lastEditor('b')!)
  expect(states()).toEqual([[], ['idle, now in /a']])
})

test('deletes conversations after 30 days, or after one day if their worktree is gone', () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const { agents } = follow(true)
  agents.record({ ...talk, event: 'stop' }, [A, B])
  vi.setSystemTime(Date.now() + 2 * DAY_MS)
  const stored = () => Object.keys(readJson(home('agents.json'), {}))
  agents.prune((id) => id === 'b')
  expect(stored()).toEqual(['a'])
  vi.setSystemTime(Date.now() + 30 * DAY_MS)
  agents.prune(() => false)
  expect(stored()).toEqual([])
})
