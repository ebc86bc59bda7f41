import { readdirSync, statSync } from 'node:fs'
import { expect, test } from 'vitest'
import { scratchHome, scratchRepo, writeFiles } from '../../../test/support/scratch.ts'
import { analyze } from '../../analysis/analyze.ts'
import { home } from '../../base/state/home.ts'
import { ROOM_FOR_FILE } from '../../git/changes/unified-diff.ts'
import { KEPT, keepAnalysis, keptAnalysis } from './kept-analyses.ts'

scratchHome()

test('reuses a stored analysis until one of its inputs changes', () => {
  const repo = scratchRepo({ 'src/pay.ts': 'export const pay = () => 1\n' })
  const long = 'a\n'.repeat(ROOM_FOR_FILE.lines)
  /** Returns the analysis stored for the current files, then stores a new one. */
  const look = () => {
    let kept: unknown
    const analysis = analyze(repo, {
      atlas: null,
      known(sign) {
        kept = keptAnalysis(repo, sign())
        return undefined
      },
    })
    analyze(repo, {
      atlas: null,
      known(sign) {
        keepAnalysis(repo, sign(), analysis)
        return analysis
      },
    })
    return { kept, analysis }
  }
  expect(look().kept).toBeUndefined()
  const changes: Record<string, string>[] = [
    { 'src/pay.ts': 'export const pay = () => 2\n' },
    { 'src/pay.ts': 'export const pay = () => 3\n' },
    { 'src/new.ts': 'pay()\n' },
    { 'long.txt': `${long}b\n` },
    { 'long.txt': `${long}c\n` },
    { '.quillmap.json': '{ "layers": [{ "layer": "entry", "match": "pay" }] }' },
  ]
  for (const change of changes) {
    writeFiles(repo, change)
    const { kept, analysis } = look()
    expect(kept).toBeUndefined()
    expect(look().kept).toEqual(analysis)
  }
  // They contain code of the repository.
  const [file = ''] = readdirSync(home(KEPT))
  expect(statSync(home(KEPT, file)).mode & 0o777).toBe(0o600)
})
