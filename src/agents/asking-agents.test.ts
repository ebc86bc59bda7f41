import { expect, test, vi } from 'vitest'
import { openInClaude } from '../../test/support/agents/agents.ts'
import { scratchRepo, writeFiles } from '../../test/support/scratch.ts'
import { trackWork } from '../../test/support/tracked-work.ts'
import { createAskingAgents } from './asking-agents.ts'

test('reports a working agent that waits for a permission, until the user has answered', async () => {
  const path = scratchRepo({ 'a.txt': 'a\n' })
  writeFiles(path, { 'a.txt': 'b\n' })
  const tracker = await trackWork(path)
  const { key } = tracker.agentEvent({ kind: 'claude', sessionId: '1', cwd: path, event: 'prompt' })!.agent
  const { isAsking, checkAsking } = createAskingAgents({ tracker })
  const onChange = vi.fn()
  tracker.on('sessions', onChange)
  const asksWith = async (status: 'busy' | 'waiting', waitingFor?: 'permission prompt' | 'dialog open') => {
    openInClaude('1', status, { waitingFor })
    await checkAsking()
    return isAsking(key)
  }
  expect(await asksWith('busy')).toBe(false)
  expect(await asksWith('waiting', 'permission prompt')).toBe(true)
  expect(await asksWith('waiting', 'permission prompt')).toBe(true)
  expect(onChange).toHaveBeenCalledOnce()
  // The user has opened a menu.
  expect(await asksWith('waiting', 'dialog open')).toBe(false)
  expect(onChange).toHaveBeenCalledTimes(2)
})
