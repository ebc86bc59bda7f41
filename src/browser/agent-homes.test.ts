import { expect, test } from 'vitest'
import { home } from '../base/state/home.ts'
import { writeJson } from '../base/state/json-file.ts'
import { createAgentHomes } from './agent-homes.ts'

const HOUR_MS = 60 * 60 * 1000

test('returns where the latest conversation from a folder works, even after a restart', () => {
  const ago = (hours: number) => Date.now() - hours * HOUR_MS
  writeJson(home('agent-homes.json'), {
    '/start': { 'codex:1': { cwd: '/one', at: ago(2) }, 'codex:2': { cwd: '/two', at: ago(1) } },
    '/old': { 'codex:3': { cwd: '/three', at: ago(7) } },
    '/broken': { 'codex:4': { cwd: 4, at: ago(1) }, 'codex:5': null },
  })
  const homes = createAgentHomes(true)
  const folders = ['/start', '/old', '/broken', '/none']
  expect(folders.map(homes.workDir)).toEqual(['/two', '/old', '/broken', '/none'])

  homes.noteWorkDir('codex:2', '/start', undefined)
  expect(createAgentHomes(true).workDir('/start')).toBe('/one')
  expect(createAgentHomes(false).workDir('/start')).toBe('/start')
})
