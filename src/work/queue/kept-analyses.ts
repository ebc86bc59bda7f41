import { mkdirSync, readFileSync } from 'node:fs'
import { attempt } from '../../../common/attempt.ts'
import type { Analysis } from '../../../common/records/analysis.ts'
import { changeIdOf } from '../../base/change-id.ts'
import { writeWhole } from '../../base/files/whole-file.ts'
import { home } from '../../base/state/home.ts'

// After a restart, most changes are what they were. Their analyses are found again by a sign of all that decides them.

export const KEPT = 'analyses'

const fileOf = (worktree: string): string => home(KEPT, `${changeIdOf(worktree)}.json`)

/** What was kept of a worktree under this sign. */
export function keptAnalysis(worktree: string, sign: string): Analysis | undefined {
  const text = attempt(() => readFileSync(fileOf(worktree), 'utf8'))
  return text?.startsWith(`${sign}\n`) ? attempt(() => JSON.parse(text.slice(sign.length))) : undefined
}

/** On a full disk the change is read again. */
export function keepAnalysis(worktree: string, sign: string, analysis: Analysis): void {
  attempt(() => {
    mkdirSync(home(KEPT), { recursive: true })
    writeWhole(fileOf(worktree), `${sign}\n${JSON.stringify(analysis)}`, 0o600)
  })
}
