import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { scratchFolder, scratchHome } from '../../test/support/scratch.ts'
import { changeRepos, loadRepos } from '../work/change/work-state.ts'
import { firstStart } from './first-start.ts'

test.each([
  [['5260', '../shop'], 'true'],
  [['../shop'], '5260'],
])('uses a port that npm has taken: %o', (args, npmPort) => {
  scratchHome()
  expect(firstStart(args, scratchFolder(), npmPort)).toEqual(['up', '--port', '5260', '../shop', '--open'])
})

test('creates a sample repository only for users without one, and watches it until they name their own', () => {
  scratchHome()
  const log = vi.spyOn(console, 'log').mockReturnValue()
  const folder = scratchFolder()
  const taken = join(folder, 'quillmap-demo')
  const demo = join(folder, 'quillmap-demo-2')
  mkdirSync(taken)

  expect(firstStart(['--open', '../shop', '--port', '0'], folder)).toEqual(['up', '../shop', '--port', '0', '--open'])
  expect(firstStart(['--help'], folder)).toEqual(['--help'])
  expect(existsSync(demo)).toBe(false)

  expect(firstStart(['--port', '0'], folder)).toEqual(['up', demo, '--port', '0', '--open'])
  expect(existsSync(join(demo, 'AGENTS.md'))).toBe(true)
  expect(log.mock.calls.join('\n')).toContain(demo)

  changeRepos(() => [demo])
  expect(firstStart([], folder)).toEqual(['up', '--open'])
  firstStart(['../shop'], folder)
  expect(loadRepos()).toEqual([])
  writeFileSync(join(demo, 'own.txt'), '')
  expect(firstStart([], folder)).toEqual(['up', demo, '--open'])
  expect(existsSync(join(demo, 'own.txt'))).toBe(true)
  rmSync(demo, { recursive: true })
  expect(firstStart([], folder)).toEqual(['up', demo, '--open'])
})
