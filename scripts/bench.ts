// `npm run bench`: how long our work takes beside the part of it that can't be avoided. It asserts nothing.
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
import { diffMemory, longFile, longPeek, minifiedLine, oneCardMore, shortFile } from './bench/diff.ts'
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
  longPeek,
  oneCardMore,
  shortFile,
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
try {
  console.log('Writing the repositories to measure on…')
  const input = makeInput(folder)
  for (const row of ROWS) {
    const ours = await median(row.measure, input)
    const least = await median(row.unavoidable, input)
    const { name, against, unit = 'ms' } = row
    const factor = (ours / least).toFixed(2).padStart(6)
    console.log(`${factor} ×  ${name}: ${short(ours)} ${unit}; ${against}: ${short(least)} ${unit}`)
  }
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
} finally {
  rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
}

/** Of several runs, after one that only warms up the disk and the compiler. */
async function median(run: Row['measure'], input: BenchInput): Promise<number> {
  const times: number[] = []
  for (let n = 0; n <= RUNS; n++) {
    const start = performance.now()
    const own = await run(input)
    if (n > 0) times.push(typeof own === 'number' ? own : performance.now() - start)
  }
  return times.sort((a, b) => a - b)[Math.floor(RUNS / 2)]!
}

function short(ms: number): string {
  return ms.toFixed(ms < 10 ? 2 : 0)
}
