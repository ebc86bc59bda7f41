// `npm run bench`: compares our run times with those of the unavoidable work. It asserts nothing. Arguments select the
// benchmarks with these words in their names: `npm run bench "next analysis"`.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { browserTunnel, tabsOfChange, tunnelMemory } from './bench/agents/agents-browser.ts'
import { helps, hookRuns, pings, replies } from './bench/agents/agents-wait.ts'
import { longLogs } from './bench/agents/long-logs.ts'
import { recording } from './bench/agents/recording.ts'
import { answerMeasured, stateAgain } from './bench/agents/snapshots.ts'
import { firstPlace, furtherPlaces } from './bench/agents/source-map.ts'
import { firstQuestions } from './bench/agents/transcripts.ts'
import {
  analysisMemory,
  firstAnalysis,
  firstScan,
  nextAnalysis,
  scanOfBundle,
  secondWorktree,
} from './bench/analysis/analyses.ts'
import { effects } from './bench/analysis/effects.ts'
import { goCalls, goIndex, goIndexAgain } from './bench/analysis/go.ts'
import { diffOfLongChange } from './bench/analysis/long-change.ts'
import { aliases } from './bench/analysis/typescript.ts'
import { nextOfWideChange } from './bench/analysis/wide-change.ts'
import { appStart, updateDownload } from './bench/desktop.ts'
import { editShown, idleMinute } from './bench/engine/at-rest.ts'
import { commentsAtRest } from './bench/engine/comments-at-rest.ts'
import { engineStart, startLoad } from './bench/engine/engine-start.ts'
import { riskSearches, risksAgain, waitDuringReview } from './bench/engine/risks.ts'
import { idleRound, roundAfterEdit } from './bench/engine/rounds.ts'
import { analysisAgain, notices, peakMemory } from './bench/engine/served.ts'
import { sharing, sharingMemory, waitWhileSharing } from './bench/engine/sharing.ts'
import { headOfLongFile, laterSnapshots, sentAfterEdit, storyAgain } from './bench/engine/story.ts'
import { listAgain } from './bench/engine/work-list.ts'
import { type BenchInput, makeInput } from './bench/input/input.ts'
import { stopEngines } from './bench/input/own-process.ts'
import type { Row } from './bench/input/row.ts'
import { allDay } from './bench/page/all-day.ts'
import {
  amongPictures,
  diffMemory,
  findInLongFile,
  longBesideUsual,
  longFile,
  longPeek,
  minifiedLine,
  oneCardMore,
} from './bench/page/diff.ts'
import { treeCursor } from './bench/page/files-tree.ts'
import { issuesShown } from './bench/page/issues.ts'
import { changeShown, litMap } from './bench/page/map.ts'
import { changeInShell, listInPage, pageMemory } from './bench/page/page.ts'
import { paletteKey } from './bench/page/palette.ts'
import { aidsAgain, aidsOfLargeChange, storyEvents } from './bench/page/reading-aids.ts'
import { progressLine, talkMemory } from './bench/page/talk.ts'
import { longAnswer, writtenPaths } from './bench/page/texts.ts'
import { pickTick } from './bench/page/work-pick.ts'
import {
  anotherWorktree,
  firstAnalysisOf465,
  firstScanOf4700,
  memoryAfterSaves,
  memoryOfMany,
  nextAnalyses,
  openMemory,
  saveShown,
  scanAfterCommit,
} from './bench/platform/rows.ts'

const ROWS = [
  engineStart,
  startLoad,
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
  nextOfWideChange,
  saveShown,
  openMemory,
  memoryOfMany,
  memoryAfterSaves,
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
  amongPictures,
  paletteKey,
  pickTick,
  ...allDay,
  changeShown,
  litMap,
  longFile,
  longBesideUsual,
  longPeek,
  oneCardMore,
  minifiedLine,
  findInLongFile,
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
  await stopEngines()
  // Delete the folder last, because the trackers in this process write to it until it exits.
  process.once('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 }))
}
// The timer of a tracker may still be active.
process.exit()

async function tellMemory(input: BenchInput): Promise<void> {
  console.log(`Scans and analyses take up to ${analysisMemory()} MB`)
  console.log(`The engine with 41 changes, one of 200,000 lines, takes up to ${await peakMemory(input)} MB`)
  console.log(`Sharing the largest walkthrough takes it ${await sharingMemory(input)} MB more`)
  console.log(`Passing 200 MB on between the browser and an agent takes ${await tunnelMemory()} MB more`)
  const [few, many] = await pageMemory()
  console.log(`The page holds ${many} MB after 1,000 lists of 300 changes, and ${few} MB after 10`)
  const [highlighted, plain] = await diffMemory()
  console.log(`The page holds ${highlighted} MB with a diff of 20,000 lines, and ${plain} MB with as many plain rows`)
  const [talking, quiet] = await talkMemory()
  console.log(`The page holds ${talking} MB with an Agent tab of 300 comments open, and ${quiet} MB before`)
}

/**
 * Returns the median of several runs for each function, after a warm-up. The functions take turns, so that other load
 * on the machine affects all of them.
 */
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
