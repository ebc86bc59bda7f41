import { mkdirSync, readFileSync } from 'node:fs'
import { attempt } from '../../../common/attempt.ts'
import type { Analysis } from '../../../common/records/analysis.ts'
import { changeIdOf } from '../../base/change-id.ts'
import { writeWhole } from '../../base/files/whole-file.ts'
import { home } from '../../base/state/home.ts'

// Most changes are the same after a restart. Their analyses are stored with a hash of everything that they depend on.

export const KEPT = 'analyses'

/** In characters. Reading the diff takes most of the time for larger ones, and each edit would write them again. */
const MOST_STORED = 8 * 1024 * 1024

const fileOf = (worktree: string): string => home(KEPT, `${changeIdOf(worktree)}.json`)

/** Returns the stored analysis of a worktree if it has this hash. */
export function keptAnalysis(worktree: string, sign: string): Analysis | undefined {
  const text = attempt(() => readFileSync(fileOf(worktree), 'utf8'))
  return text?.startsWith(`${sign}\n`) ? attempt(() => JSON.parse(text.slice(sign.length))) : undefined
}

/** Errors are ignored: without the file, the change is analyzed again. */
export function keepAnalysis(worktree: string, sign: string, analysis: Analysis): void {
  attempt(() => {
    const text = JSON.stringify(analysis)
    if (text.length > MOST_STORED) return
    mkdirSync(home(KEPT), { recursive: true })
    writeWhole(fileOf(worktree), `${sign}\n${text}`, 0o600)
  })
}
