// `npm run bench`: how long our work takes beside the part of it that can't be avoided. It asserts nothing. With words behind
// it, `npm run bench "next analysis"`, it measures only what has them in its name.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { browserTunnel, tabsOfChange, tunnelMemory } from './bench/agents-browser.ts'
import { helps, hookRuns, pings, replies } from './bench/agents-wait.ts'
import {
  analysisMemory,
  firstAnalysis,
  firstScan,
  nextAnalysis,
  scanOfBundle,
  secondWorktree,
} from './bench/analyses.ts'
import { editShown, idleMinute } from './bench/at-rest.ts'
import { commentsAtRest } from './bench/comments-at-rest.ts'
import { appStart, updateDownload } from './bench/desktop.ts'
import { diffMemory, longBesideUsual, longFile, longPeek, minifiedLine, oneCardMore } from './bench/diff.ts'
import { effects } from './bench/effects.ts'
import { engineStart } from './bench/engine-start.ts'
import { treeCursor } from './bench/files-tree.ts'
import { goCalls, goIndex, goIndexAgain } from './bench/go.ts'
import { type BenchInput, makeInput } from './bench/input.ts'
import { issuesShown } from './bench/issues.ts'
import { diffOfLongChange } from './bench/long-change.ts'
import { longLogs } from './bench/long-logs.ts'
import { changeShown, litMap } from './bench/map.ts'
import { changeInShell, listInPage, pageMemory } from './bench/page.ts'
import { paletteKey } from './bench/palette.ts'
import {
  anotherWorktree,
  firstAnalysisOf465,
  firstScanOf4700,
  nextAnalyses,
  openMemory,
  saveShown,
  scanAfterCommit,
} from './bench/platform/rows.ts'
import { aidsAgain, aidsOfLargeChange, storyEvents } from './bench/reading-aids.ts'
import { recording } from './bench/recording.ts'
import { riskSearches, risksAgain, waitDuringReview } from './bench/risks.ts'
import { idleRound, roundAfterEdit } from './bench/rounds.ts'
import type { Row } from './bench/row.ts'
import { analysisAgain, notices, peakMemory } from './bench/served.ts'
import { sharing, sharingMemory, waitWhileSharing } from './bench/sharing.ts'
import { answerMeasured, stateAgain } from './bench/snapshots.ts'
import { firstPlace, furtherPlaces } from './bench/source-map.ts'
import { headOfLongFile, laterSnapshots, sentAfterEdit, storyAgain } from './bench/story.ts'
import { progressLine, talkMemory } from './bench/talk.ts'
import { longAnswer, writtenPaths } from './bench/texts.ts'
import { firstQuestions } from './bench/transcripts.ts'
import { aliases } from './bench/typescript.ts'
import { listAgain } from './bench/work-list.ts'
import { pickTick } from './bench/work-pick.ts'

const ROWS = [
  engineStart,
  idleRound,
  roundAfterEdit,
  idleMinute,
  editShown,
  goIndex,
  goIndexAgain,
  goCalls,
  hookRuns,
  pings,
  helps,
  replies,
  longLogs,
  commentsAtRest,
  stateAgain,
  answerMeasured,
  recording,
  firstQuestions,
  effects,
  firstScan,
  scanOfBundle,
  firstAnalysis,
  nextAnalysis,
  secondWorktree,
  firstScanOf4700,
  scanAfterCommit,
  firstAnalysisOf465,
  ...nextAnalyses,
  anotherWorktree,
  saveShown,
  openMemory,
  aliases,
  listAgain,
  diffOfLongChange,
  analysisAgain,
  notices,
  tabsOfChange,
  browserTunnel,
  firstPlace,
  furtherPlaces,
  listInPage,
  changeInShell,
  treeCursor,
  paletteKey,
  pickTick,
  changeShown,
  litMap,
  longFile,
  longBesideUsual,
  longPeek,
  oneCardMore,
  minifiedLine,
  issuesShown,
  aidsAgain,
  aidsOfLargeChange,
  storyEvents,
  progressLine,
  longAnswer,
  writtenPaths,
  sharing,
  waitWhileSharing,
  headOfLongFile,
  storyAgain,
  laterSnapshots,
  sentAfterEdit,
  riskSearches,
  waitDuringReview,
  risksAgain,
  appStart,
  updateDownload,
]
const RUNS = 5

const folder = mkdtempSync(join(tmpdir(), 'quillmap-bench-'))
process.env.QUILLMAP_HOME = join(folder, 'home')
const wanted = process.argv.slice(2)
const chosen = ROWS.filter(({ name }) => wanted.every((words) => name.includes(words)))
try {
  const input = makeInput(folder)
  for (const { name, measure, against, unavoidable, unit = 'ms' } of chosen) {
    const [ours, least] = await medians([measure, unavoidable], input)
    const factor = (ours! / least!).toFixed(2).padStart(6)
    console.log(`${factor} ×  ${name}: ${short(ours!)} ${unit}; ${against}: ${short(least!)} ${unit}`)
  }
  if (wanted.length === 0) await tellMemory(input)
} finally {
  // After the engines, which end with this process and write until then.
  process.once('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 }))
}
// A tracker that a row started still waits for its next look.
process.exit()

async function tellMemory(input: BenchInput): Promise<void> {
  console.log(`Scans and analyses take up to ${analysisMemory()} MB`)
  console.log(`The engine with 41 changes, one of 200,000 lines, takes up to ${await peakMemory(input)} MB`)
  console.log(`Sharing the largest walkthrough takes it ${await sharingMemory(input)} MB more`)
  console.log(`Passing 200 MB on between the browser and an agent takes ${await tunnelMemory()} MB more`)
  const [few, many] = await pageMemory()
  console.log(`The page holds ${many} MB after 1,000 lists of 300 changes, and ${few} MB after 10`)
  const [coloured, plain] = await diffMemory()
  console.log(`A diff of 20,000 lines has the page hold ${coloured} MB, and as many plain rows ${plain} MB`)
  const [talking, quiet] = await talkMemory()
  console.log(`The page holds ${talking} MB with an Agent tab of 300 comments open, and ${quiet} MB before`)
}

/** Of several runs each, after one that only warms up the disk and the compiler. They take turns, since others work here too. */
async function medians(runs: readonly Row['measure'][], input: BenchInput): Promise<number[]> {
  const times = runs.map((): number[] => [])
  for (let n = 0; n <= RUNS; n++) {
    for (const [at, run] of runs.entries()) {
      const start = performance.now()
      const own = await run(input)
      if (n > 0) times[at]!.push(typeof own === 'number' ? own : performance.now() - start)
    }
  }
  return times.map((each) => each.sort((a, b) => a - b)[Math.floor(RUNS / 2)]!)
}

function short(ms: number): string {
  return ms.toFixed(ms < 10 ? 2 : 0)
}
