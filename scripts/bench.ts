// `npm run bench`: how long our work takes beside the part of it that can't be avoided. It asserts nothing.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { hookRuns, replies } from './bench/agents-wait.ts'
import { commentsAtRest } from './bench/comments-at-rest.ts'
import { effects } from './bench/effects.ts'
import { engineStart } from './bench/engine-start.ts'
import { goCalls, goIndex, goIndexAgain } from './bench/go.ts'
import { type BenchInput, makeInput } from './bench/input.ts'
import { recording } from './bench/recording.ts'
import { idleRound, roundAfterEdit } from './bench/rounds.ts'
import type { Row } from './bench/row.ts'
import { answerMeasured, stateAgain } from './bench/snapshots.ts'
import { firstQuestions } from './bench/transcripts.ts'
import { aliases } from './bench/typescript.ts'

const ROWS = [
  engineStart,
  idleRound,
  roundAfterEdit,
  goIndex,
  goIndexAgain,
  goCalls,
  hookRuns,
  replies,
  commentsAtRest,
  stateAgain,
  answerMeasured,
  recording,
  firstQuestions,
  effects,
  aliases,
]
const RUNS = 5

const folder = mkdtempSync(join(tmpdir(), 'quillmap-bench-'))
process.env.QUILLMAP_HOME = join(folder, 'home')
try {
  console.log('Writing the repositories to measure on…')
  const input = makeInput(folder)
  for (const row of ROWS) {
    const ours = await median(row.measure, input)
    const least = await median(row.unavoidable, input)
    console.log(`${(ours / least).toFixed(2).padStart(6)} ×  ${row.name}: ${ours} ms; ${row.against}: ${least} ms`)
  }
} finally {
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
}

/** Of several runs, after one that only warms up the disk and the compiler. */
async function median(run: Row['measure'], input: BenchInput): Promise<number> {
  const times: number[] = []
  for (let n = 0; n <= RUNS; n++) {
    const start = performance.now()
    const own = await run(input)
    if (n > 0) times.push(typeof own === 'number' ? own : performance.now() - start)
  }
  return Math.round(times.sort((a, b) => a - b)[Math.floor(RUNS / 2)]!)
}
