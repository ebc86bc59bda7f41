import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { scratchFolder, scratchHome, scratchRepo } from '../../../test/support/scratch.ts'
import { suggestProfile } from '../../analysis/atlas/suggest-profile.ts'
import { readArgs } from '../arguments/args.ts'
import { profile } from './profile.ts'

vi.mock('../../analysis/atlas/suggest-profile.ts', () => ({ suggestProfile: vi.fn() }))

test('suggests a profile, saves it on request, and never replaces it', () => {
  const file = join(scratchHome(), '.quillmap/profiles/shop.json')
  const repo = scratchRepo({ 'a.ts': '' }, { folder: join(scratchFolder(), 'shop') })
  const log = vi.spyOn(console, 'log').mockReturnValue()
  const run = (...argv: string[]) => {
    log.mockClear()
    profile(readArgs(['profile', repo, ...argv], {}))
    return log.mock.calls.flat().join('\n')
  }
  vi.mocked(suggestProfile).mockReturnValue(null)
  expect(run()).toBe('Nothing specific found; the built-in rules already fit this codebase.')

  vi.mocked(suggestProfile).mockReturnValue({ profile: { layers: [] }, reasons: ['src/web/ holds handlers'] })
  const noticed = 'What Quillo noticed:\n  - src/web/ holds handlers\n\n'
  expect(run()).toBe(`${noticed}{\n  "layers": []\n}\n\nRun with --save to use it.`)
  expect(run('--save')).toBe(
    `${noticed}Saved to ${file}. Restart \`quillmap up\` (or use the Codebase tab) to analyze with it.`,
  )
  expect(readFileSync(file, 'utf8')).toBe('{\n  "layers": []\n}')
  expect(run()).toBe(`This repo already has a profile: ${file}`)
})
