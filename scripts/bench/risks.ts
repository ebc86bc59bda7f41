import { setImmediate as turn } from 'node:timers/promises'
import type { Analysis } from '../../common/records/analysis.ts'
import { searchCode } from '../../src/ai/risks/code/code-search.ts'
import { riskPack } from '../../src/ai/risks/code/risk-context.ts'
import { evidenceFor } from '../../src/ai/risks/code/risk-evidence.ts'
import { secretRisks } from '../../src/ai/risks/committed-secrets.ts'
import { analyze } from '../../src/analysis/analyze.ts'
import { statusOf } from './git-status.ts'
import type { Row } from './row.ts'

const CONTEXT_CHARS = 24_000

const REPORTED = [0, 40, 80, 120, 160]
const reports = REPORTED.map((n) => ({
  text: `Without \`total${n}\`, \`close${n}\` fails for an \`Order${n}\``,
  // Within `find`: who calls that is searched for as well.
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

let known: Analysis | undefined

/** What a review of 500 changed files does beside asking models. */
async function review(worktree: string, analysis: Analysis): Promise<void> {
  const order = analysis.files.map(({ path }) => path)
  const hunks = new Map(analysis.files.map((file) => [file.path, file.hunks]))
  const files = { order, hunks, kinds: new Map(), added: new Set<string>() }
  const code = searchCode(worktree)
  await riskPack({ code, analysis, files, atlas: null }, CONTEXT_CHARS)
  await evidenceFor(code, reports)
  await secretRisks(files)
}

export const waitDuringReview: Row = {
  name: 'the longest wait of another request during a risk review',
  async measure({ large }) {
    known ??= analyze(large, { base: 'main' })
    let isOver = false
    const reviewed = review(large, known).finally(() => {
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
