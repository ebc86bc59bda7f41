import { execFileSync } from 'node:child_process'
import { bySuffix } from '../../../common/by-suffix.ts'
import { workingFiles } from '../../../src/analysis/worktree-files.ts'
import { repoFile } from '../../../src/base/files/repo-file.ts'
import { html } from '../../../ui/kit/markup/html.ts'
import { markdownHtml } from '../../../ui/text/markdown.ts'
import type { Row } from '../input/row.ts'

const ANSWER = `## What I changed

The credit is now applied **in one transaction**, see src/services/GiftCardService.ts:14-15 and \`src/db.ts\`.
[The docs](https://example.com/docs) say why, and so does *the plan* of last_week.

1. \`markRedeemed\` takes a transaction
2. So does \`applyCredit\`
   - and all who call it

| File | Lines |
|---|---|
| src/orders.ts:7 | +9 |

\`\`\`ts
await db.transaction(async (tx) => applyCredit(tx, orderId, card.balance))
\`\`\`

`

const embeds = { place: () => html`<i></i>`, media: () => html``, remote: () => html``, isOpen: () => false }

const markdownOf = (bytes: number) => async () =>
  markdownHtml(ANSWER.repeat(Math.ceil(bytes / ANSWER.length)), embeds).text

export const longAnswer: Row = {
  name: 'markdown of an answer of 1 MB',
  measure: markdownOf(1_000_000),
  against: 'one of 500 kB',
  unavoidable: markdownOf(500_000),
}

let version = 0

export const writtenPaths: Row = {
  name: 'the files behind 200 written paths, among 20,000',
  async measure({ large }) {
    // The new version makes it list the files again, as after an analysis.
    const files = await workingFiles({ path: large, version: ++version })
    const written = Array.from({ length: 200 }, (_, n) => {
      return [
        `file-${n * 50}.ts`,
        `./part-${n}/file-${n * 50}.ts`,
        `/elsewhere/src/part-${n}/file-${n * 50}.ts`,
        'none.ts',
      ][n % 4]!
    })
    return written.map((path) => repoFile(path, large, files) ?? bySuffix(path, files)).length
  },
  against: 'git listing them',
  async unavoidable({ large }) {
    execFileSync('git', ['ls-files', '--cached', '--others', '--exclude-standard', '-z'], { cwd: large })
  },
}
