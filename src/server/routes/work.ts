import type { ServerResponse } from 'node:http'
import { setTimeout as wait } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { asList, type JsonObject, objectOrNone, textOrNone } from '../../../common/json-values.ts'
import type { ArchiveEntry, ChangesReply } from '../../../common/records/work.ts'
import { hooksInstalled } from '../../agents/connect/connect-hooks.ts'
import { Refused } from '../../base/refused.ts'
import { saveAdded } from '../../work/change/added-work.ts'
import { keepViewed } from '../../work/change/viewed-files.ts'
import {
  loadArchived,
  loadDismissed,
  loadViewed,
  saveArchived,
  saveDismissed,
  saveViewed,
} from '../../work/change/work-state.ts'
import type { EngineContext } from '../context/context.ts'
import { eventText } from '../context/events.ts'
import { texts } from '../requests/http.ts'
import { DONE, type Routes, SENT, type Sent, unknownChange } from '../requests/route.ts'

type SentMarks = Sent<'POST /api/viewed'>['body']

const CHECK_MS = 20_000

/** The list of changes with the user's marks, and the event stream. */
export const workRoutes = {
  'GET /api/sessions': ({ engine }) => changesReply(engine),

  async 'GET /api/sessions/checked'({ engine }) {
    await Promise.race([engine.tracker.whenChecked(), wait(CHECK_MS, undefined, { ref: false })])
    return { sessions: engine.listed() }
  },

  'GET /api/events'({ engine, response, query }) {
    openStream(engine, response, query.page)
    return SENT
  },

  /** Works without an analysis, which the change then gets first. */
  'POST /api/analysis'({ change }) {
    if (!change) throw unknownChange()
    return DONE
  },

  'POST /api/analysis/retry'({ engine, change }) {
    if (!change) throw unknownChange()
    engine.tracker.retryAnalysis(change)
    return DONE
  },

  'POST /api/archive'({ engine: { tracker, send }, body }) {
    const sent = objectOrNone(body.archived) as Record<string, ArchiveEntry> | undefined
    if (!sent) throw expected('{ archived: { [sessionId]: info } }')
    const { marks: archived, page } = mergeMarks(loadArchived(), sent, body)
    saveArchived(archived)
    send('marks', { page, archived })
    // The user may have added a change before archiving it.
    saveAdded(Object.keys(archived), false)
    tracker.sortWork()
    return DONE
  },

  'POST /api/added-work'({ engine: { tracker }, body: { ids, on } }) {
    if (!Array.isArray(ids) || typeof on !== 'boolean') throw expected('{ ids: string[], on: boolean }')
    saveAdded(texts(ids, 100, 500), on)
    tracker.sortWork()
    return DONE
  },

  'POST /api/viewed'({ engine, body }) {
    const [id, files] = [textOrNone(body.session), objectOrNone(body.files)]
    if (id === undefined || !files) throw expected('{ session, files: { [path]: hash } }')
    markViewed(engine, id, files, body)
    return DONE
  },

  'POST /api/dismissed'({ engine: { send }, body }) {
    const { session, keys } = body
    if (typeof session !== 'string' || !Array.isArray(keys)) throw expected('{ session, keys: string[] }')
    const byKey = (all: unknown) => Object.fromEntries(texts(asList(all), 2000, 500).map((key) => [key, true]))
    const { marks, page } = mergeMarks(byKey(loadDismissed()[session]), byKey(keys), body)
    const dismissed = Object.keys(marks)
    saveDismissed(session, dismissed)
    send('marks', { page, dismissed: { [session]: dismissed } })
    return DONE
  },

  'POST /api/update-main': async ({ engine }) => ({ repos: await engine.tracker.updateMain() }),

  'POST /api/notify': ({ engine, query, body: { cwd, agent } }) => ({
    ok: true,
    session: engine.tracker.notify(textOrNone(cwd), textOrNone(agent) ?? query.agent),
  }),
} satisfies Routes

const expected = (format: string) => new Refused(`Expected ${format}.`)

/**
 * Adds the marks that the user has changed on a page to the stored ones. The page sends all of its marks, but may not know
 * those of other pages yet. `page` is undefined if it has to load the result, too.
 */
function mergeMarks<T>(stored: Readonly<Record<string, T>>, sent: Record<string, T>, { changed, page }: SentMarks) {
  // Pages of earlier versions replace all marks.
  const names = Array.isArray(changed) ? new Set(changed) : undefined
  const others = Object.entries(stored).filter(([name]) => names && !names.has(name))
  const own = Object.entries(sent).filter(([name]) => !names || names.has(name))
  const marks: Record<string, T> = Object.fromEntries([...others, ...own])
  return { marks, page: isDeepStrictEqual(marks, sent) ? textOrNone(page) : undefined }
}

function markViewed({ tracker, send }: EngineContext, id: string, files: JsonObject, body: SentMarks): void {
  const sent = Object.entries(files)
    .filter((entry): entry is [string, string] => typeof entry[1] === 'string')
    .filter(([path, hash]) => path.length < 1000 && hash.length < 100)
    .slice(0, 5000)
  const before = loadViewed()[id] ?? {}
  const { marks: viewed, page } = mergeMarks(before, Object.fromEntries(sent), body)
  saveViewed(id, viewed)
  send('marks', { page, viewed: { [id]: viewed } })
  const change = tracker.get(id)
  const seenAnew = Object.entries(viewed).filter(([path, hash]) => before[path] !== hash)
  if (change) {
    keepViewed(
      change,
      seenAnew.map(([path]) => path),
    )
  }
}

function changesReply({ tracker, listed, reviews }: EngineContext): ChangesReply {
  return {
    sessions: listed(),
    repos: tracker.repos,
    archived: loadArchived(),
    dismissed: loadDismissed(),
    viewed: loadViewed(),
    pending: reviews.pendingReviews(),
    hooks: hooksInstalled(),
    profileSuggested: [...tracker.atlases.values()].some((atlas) => !atlas.profileSource && !!atlas.suggestedProfile),
    trouble: tracker.trouble,
    looking: !tracker.isSorted || undefined,
  }
}

/**
 * Starts with the whole list, so that a page that reconnects has missed nothing. While the engine is still searching
 * for changes, the list is sent later: the open change may be missing from it.
 */
function openStream(
  { streamTo, listed, tracker }: EngineContext,
  response: ServerResponse,
  page: string | undefined,
): void {
  if (page) response.once('close', () => tracker.leave(page))
  response.writeHead(200, {
    'content-type': 'text/event-stream',
    'cache-control': 'no-cache',
    connection: 'keep-alive',
  })
  if (tracker.isSorted) response.write(eventText('sessions', listed()))
  else response.flushHeaders()
  streamTo(response)
}
