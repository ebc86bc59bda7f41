import { setImmediate as turn } from 'node:timers/promises'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { RiskSet } from '../../../common/records/risks.ts'
import type { Complete } from '../../../src/ai/models/model-client.ts'
import { searchCode } from '../../../src/ai/risks/code/code-search.ts'
import { evidenceFor } from '../../../src/ai/risks/code/risk-evidence.ts'
import { changeRisks } from '../../../src/ai/risks/risks.ts'
import { analyze } from '../../../src/analysis/analyze.ts'
import { answerTo, shapeIn } from '../../../test/support/services/model-answers.ts'
import { statusOf } from '../input/git-status.ts'
import type { Row } from '../input/row.ts'

const REPORTED = [0, 40, 80, 120, 160]
const reports = REPORTED.map((n) => ({
  text: `Without \`total${n}\`, \`close${n}\` fails for an \`Order${n}\``,
  // This line is inside `find`, so the callers of that function are searched for as well.
  cite: [{ file: `src/part-${Math.floor(n / 50)}/file-${n}.ts`, line: 27 }],
}))
const searched = REPORTED.flatMap((n) => [`find${n}`, `total${n}`, `close${n}`, `Order${n}`])

export const riskSearches: Row = {
  name: 'the searches for one part with five reports',
  measure: ({ large }) => evidenceFor(searchCode(large), reports),
  against: 'the same git commands, one after another',
  async unavoidable({ large }) {
    const { linesWith } = searchCode(large)
    for (const name of searched) await linesWith(name)
  },
}

// A walkthrough of more files is split into parts.
const REVIEWED = 30

let known: Analysis | undefined

const changeIn = (worktree: string): Analysis => {
  known ??= analyze(worktree, { base: 'main' })
  return { ...known, files: known.files.slice(0, REVIEWED) }
}

/** A fake model that answers immediately. */
const complete: Complete = async (_, prompt) => JSON.stringify(answerTo(prompt, shapeIn(prompt)!))

/** Returns the risks of a change. `repo` is only a name under which they are stored. */
const risksOf = (repo: string, worktree: string, analysis: Analysis, generate = true): Promise<RiskSet | null> =>
  changeRisks({
    repo,
    worktree,
    change: 'c',
    analysis,
    generate,
    complete,
    settings: { apiKey: 'key', model: 'large', fileModel: 'small' },
    context: async () => ({ commits: '', prBody: '', chat: '', touched: new Map<string, string[]>() }),
    atlas: null,
    notAProblem: [],
  })

let reviews = 0

export const waitDuringReview: Row = {
  name: 'the longest wait of another request during a risk review',
  async measure({ large }) {
    const analysis = changeIn(large)
    let isOver = false
    // The name is new each time, so that no risks are stored under it.
    const reviewed = risksOf(`review-${reviews++}`, large, analysis).finally(() => {
      isOver = true
    })
    let longest = 0
    while (!isOver) {
      const start = performance.now()
      await turn()
      longest = Math.max(longest, performance.now() - start)
    }
    await reviewed
    return longest
  },
  against: '`git status` in the same repository',
  unavoidable: ({ large }) => statusOf([large]),
}

/** Measures how long it takes to load stored risks, first without and then with cached data, in milliseconds. */
async function loadTimes(worktree: string): Promise<{ first: number; second: number }> {
  await risksOf('loaded', worktree, changeIn(worktree))
  const analysis = changeIn(worktree)
  const load = async () => {
    const start = performance.now()
    await risksOf('loaded', worktree, analysis, false)
    return performance.now() - start
  }
  return { first: await load(), second: await load() }
}

export const risksAgain: Row = {
  name: 'loading the cached risks of 30 files',
  measure: async ({ large }) => (await loadTimes(large)).second,
  against: 'the first after an analysis',
  unavoidable: async ({ large }) => (await loadTimes(large)).first,
}
