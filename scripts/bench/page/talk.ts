import type { Page } from 'playwright-core'
import type { Comment, CommentTurn } from '../../../common/records/comments.ts'
import type { Row } from '../input/row.ts'
import { type DiffPage, held, inDiff } from './diff.ts'

const at = (minute: number) => new Date(Date.UTC(2026, 0, 5, 0, minute)).toISOString()

const ANSWER = `The price is read twice, once in \`load\` and once in \`totalOf\`:

- the first call fills the cache
- the second one finds it there, see src/area-1/module-1.ts:12

\`\`\`ts
const value = await cache.get(id, { at: 1 })
\`\`\``

/** Returns 300 comments with 5 replies each. The last one also has this many progress lines of an agent. */
function conversations(said: number): Comment[] {
  return Array.from({ length: 300 }, (_, n) => {
    const turns = Array.from({ length: 5 }, (_, turn): CommentTurn => {
      const text = `${n}.${turn} ${ANSWER}`
      return { by: turn % 2 ? 'you' : 'agent', text, at: at(n * 10 + turn), kind: turn % 2 ? 'message' : 'reply' }
    })
    const isLast = n === 299
    const lines = Array.from({ length: isLast ? said : 0 }, (_, line) => ({
      at: at(4000 + line),
      text: `Step ${line}`,
    }))
    return { id: `c${n}`, text: `Why ${n}?`, target: {}, status: 'open', createdAt: at(n * 10), turns, progress: lines }
  })
}

const show = (page: Page, comments: Comment[]) =>
  page.evaluate((comments) => {
    const { timed, showComments } = globalThis as unknown as DiffPage
    return timed(() => showComments(comments))
  }, comments)

const openTab = (page: Page) => page.evaluate(() => (globalThis as unknown as DiffPage).openAgentTab())

/** Opens an empty Agent tab, and returns how long it takes to show all comments at once. */
async function firstDrawing(page: Page): Promise<number> {
  await openTab(page)
  return show(page, conversations(1))
}

export const progressLine: Row = {
  name: 'one more progress line in an Agent tab of 300 comments with 5 turns each',
  measure: () =>
    inDiff(async (page) => {
      await firstDrawing(page)
      await show(page, conversations(2))
      return show(page, conversations(3))
    }),
  against: 'its first drawing',
  unavoidable: () => inDiff(firstDrawing),
}

/** Returns the memory of the page with that tab open, and before, in megabytes. */
export function talkMemory(): Promise<[number, number]> {
  return inDiff(async (page) => {
    const before = await held(page)
    await firstDrawing(page)
    return [await held(page), before]
  })
}
