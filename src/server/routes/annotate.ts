import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { attempt } from '../../../common/attempt.ts'
import { asNumber, asObject } from '../../../common/json-values.ts'
import { cleanAnchor, cleanBox } from '../../../common/page-info.ts'
import { workingFiles } from '../../analysis/worktree-files.ts'
import { repoFile } from '../../base/files/repo-file.ts'
import { type CaptureRequest, capture, elementAt, locate, textBetween } from '../../browser/pointing/annotate.ts'
import type { Sources } from '../../browser/pointing/component.ts'
import type { WatchedTab } from '../../browser/view/watched-tab.ts'
import { type Body, body, json } from '../requests/http.ts'
import { NEXT, type RouteGroup } from '../requests/route.ts'
import { watchedTab } from '../requests/watched-tab.ts'

interface Asked {
  tab: WatchedTab
  given: Body
  sources: Sources
}

/** The response data, or an error message. */
type Reply = object | string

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

/** Finds the element or text that the user points at in a watched tab: `/api/browser/annotate`. */
export const annotateRoutes: RouteGroup = async ({ context, request, response, url, change }) => {
  if (url.pathname !== '/api/browser/annotate' || request.method !== 'POST') return NEXT
  const given = await body(request)
  const tab = watchedTab(context, response, change?.id, given.tab)
  if (!tab || !change) return
  const answer = OPS.get(given.op)
  if (!answer) return json(response, { error: 'Unknown request.' }, 400)
  const files = await workingFiles(change)
  const sources: Sources = {
    fileOf: (written) => repoFile(written, change.path, files),
    lineOf: (file, line) => attempt(() => readFileSync(join(change.path, file), 'utf8'))?.split('\n')[line - 1] ?? '',
  }
  const reply = await answer({ tab, given, sources })
  if (typeof reply === 'string') json(response, { error: reply }, 422)
  else json(response, reply)
}

async function find({ tab, given }: Asked): Promise<Reply> {
  const anchors = Object.entries(asObject(given.anchors)).map(([key, anchor]) => [key, cleanAnchor(anchor)])
  return { at: (await inTime(locate(tab, Object.fromEntries(anchors)))) ?? {}, url: tab.state.url }
}

async function note({ tab, sources }: Asked, place: CaptureRequest, refusal = 'Nothing to note there'): Promise<Reply> {
  return (await inTime(capture(tab, place, sources))) ?? refusal
}

const endsOf = ({ x0, y0, x1, y1 }: Asked['given']) => ({
  x0: asNumber(x0),
  y0: asNumber(y0),
  x1: asNumber(x1),
  y1: asNumber(y1),
})

const inTime = <T>(answer: Promise<T>): Promise<T | null> =>
  Promise.race([answer, wait(PATIENCE_MS, null, { ref: false })])
