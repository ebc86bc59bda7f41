import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { attempt } from '../../../common/attempt.ts'
import { asNumber, asObject, type Unchecked } from '../../../common/json-values.ts'
import { cleanAnchor, cleanBox } from '../../../common/page-info.ts'
import type { AnnotateReplies, AnnotateRequest } from '../../../common/records/browser.ts'
import { workingFiles } from '../../analysis/worktree-files.ts'
import { repoFile } from '../../base/files/repo-file.ts'
import { Refused } from '../../base/refused.ts'
import { type CaptureRequest, capture, elementAt, locate, textBetween } from '../../browser/pointing/annotate.ts'
import type { Sources } from '../../browser/pointing/component.ts'
import type { WatchedTab } from '../../browser/view/watched-tab.ts'
import type { Routes } from '../requests/route.ts'
import { watchedTab } from '../requests/watched-tab.ts'

interface Asked {
  tab: WatchedTab
  given: Unchecked<AnnotateRequest>
  sources: Sources
}

type Reply = AnnotateReplies[keyof AnnotateReplies]

/** The time limit for pages that don't respond. */
const PATIENCE_MS = 5000

const OPS = new Map<unknown, (asked: Asked) => Promise<Reply>>([
  [
    'hover',
    async ({ tab, given: { x, y }, sources }) => ({
      hit: await inTime(elementAt(tab, asNumber(x), asNumber(y), sources)),
    }),
  ],
  ['text', async ({ tab, given }) => ({ hit: await inTime(textBetween(tab, endsOf(given))) })],
  ['locate', find],
  ['element', (asked) => note(asked, { kind: 'element', x: asNumber(asked.given.x), y: asNumber(asked.given.y) })],
  ['area', (asked) => note(asked, { kind: 'area', ...cleanBox(asked.given) })],
  ['quote', (asked) => note(asked, { kind: 'text', ...endsOf(asked.given) }, 'No text there')],
])

/** Finds the element or text that the user points at in a watched tab. */
export const annotateRoutes = {
  async 'POST /api/browser/annotate'({ engine, change, body }) {
    const tab = watchedTab(engine, change?.id, body.tab)
    const { path } = change!
    const answer = OPS.get(body.op)
    if (!answer) throw new Refused('Unknown request.')
    const files = await workingFiles(change!)
    const sources: Sources = {
      fileOf: (written) => repoFile(written, path, files),
      lineOf: (file, line) => attempt(() => readFileSync(join(path, file), 'utf8'))?.split('\n')[line - 1] ?? '',
    }
    return answer({ tab, given: body, sources })
  },
} satisfies Routes

async function find({ tab, given }: Asked): Promise<Reply> {
  const anchors = Object.entries(asObject(given.anchors)).map(([key, anchor]) => [key, cleanAnchor(anchor)])
  return { at: (await inTime(locate(tab, Object.fromEntries(anchors)))) ?? {}, url: tab.state.url }
}

async function note({ tab, sources }: Asked, place: CaptureRequest, refusal = 'Nothing to note there'): Promise<Reply> {
  const found = await inTime(capture(tab, place, sources))
  if (!found) throw new Refused(refusal, 422)
  return found
}

const endsOf = ({ x0, y0, x1, y1 }: Asked['given']) => ({
  x0: asNumber(x0),
  y0: asNumber(y0),
  x1: asNumber(x1),
  y1: asNumber(y1),
})

const inTime = <T>(answer: Promise<T>): Promise<T | null> =>
  Promise.race([answer, wait(PATIENCE_MS, null, { ref: false })])
