import type { IncomingMessage, ServerResponse } from 'node:http'
import { setTimeout as wait } from 'node:timers/promises'
import { objectOrNone, textOrNone } from '../../../common/json-values.ts'
import type { ArchiveEntry, ChangesReply } from '../../../common/records/work.ts'
import { hooksInstalled } from '../../agents/connect/connect-hooks.ts'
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
import { type Body, body, json, texts } from '../requests/http.ts'
import { NEXT, type RouteGroup } from '../requests/route.ts'

const CHECK_MS = 20_000

/** The list of changes with the user's marks, and the event stream: `/api/sessions`, `/api/events` and others. */
export const workRoutes: RouteGroup = async ({ context, request, response, url }) => {
  switch (url.pathname) {
    case '/api/sessions':
      return json(response, changesReply(context))
    case '/api/sessions/checked':
      await Promise.race([context.tracker.whenChecked(), wait(CHECK_MS, undefined, { ref: false })])
      return json(response, { sessions: context.listed() })
    case '/api/events':
      return openStream(context, response, url.searchParams.get('page'))
  }
  const change = request.method === 'POST' && CHANGES.get(url.pathname)
  if (change) return answer(response, change(context, await body(request)))
  if (request.method !== 'POST') return NEXT
  switch (url.pathname) {
    case '/api/update-main':
      return json(response, { repos: await context.tracker.updateMain() })
    case '/api/notify':
      return json(response, { ok: true, session: await notified(context, request, url) })
    default:
      return NEXT
  }
}

/** Updates of the user's marks, by path. Each returns the expected format if the body is invalid. */
const CHANGES = new Map<string, (context: EngineContext, body: Body) => string | void>([
  ['/api/archive', archive],
  ['/api/added-work', addWork],
  ['/api/viewed', markViewed],
  ['/api/dismissed', dismiss],
])

function answer(response: ServerResponse, expected: string | void): void {
  if (expected) json(response, { error: `Expected ${expected}.` }, 400)
  else json(response, { ok: true })
}

function archive({ tracker, send }: EngineContext, body: Body): string | void {
  const archived = objectOrNone(body.archived) as Record<string, ArchiveEntry> | undefined
  if (!archived) return '{ archived: { [sessionId]: info } }'
  saveArchived(archived)
  send('marks', { page: textOrNone(body.page), archived })
  // The user may have added a change before archiving it.
  saveAdded(Object.keys(archived), false)
  tracker.sortWork()
}

function addWork({ tracker }: EngineContext, { ids, on }: Body): string | void {
  if (!Array.isArray(ids) || typeof on !== 'boolean') return '{ ids: string[], on: boolean }'
  saveAdded(texts(ids, 100, 500), on)
  tracker.sortWork()
}

function markViewed({ tracker, send }: EngineContext, body: Body): string | void {
  const [id, files] = [textOrNone(body.session), objectOrNone(body.files)]
  if (id === undefined || !files) return '{ session, files: { [path]: hash } }'
  const viewed = Object.entries(files)
    .filter((entry): entry is [string, string] => typeof entry[1] === 'string')
    .filter(([path, hash]) => path.length < 1000 && hash.length < 100)
    .slice(0, 5000)
  const before = loadViewed()[id] ?? {}
  saveViewed(id, Object.fromEntries(viewed))
  send('marks', { page: textOrNone(body.page), viewed: { [id]: Object.fromEntries(viewed) } })
  const change = tracker.get(id)
  const seenAnew = viewed.filter(([path, hash]) => before[path] !== hash)
  if (change) {
    keepViewed(
      change,
      seenAnew.map(([path]) => path),
    )
  }
}

function dismiss({ send }: EngineContext, { session, keys, page }: Body): string | void {
  if (typeof session !== 'string' || !Array.isArray(keys)) return '{ session, keys: string[] }'
  const dismissed = texts(keys, 2000, 500)
  saveDismissed(session, dismissed)
  send('marks', { page: textOrNone(page), dismissed: { [session]: dismissed } })
}

async function notified({ tracker }: EngineContext, request: IncomingMessage, url: URL): Promise<string | null> {
  const { cwd, agent } = await body(request)
  return tracker.notify(textOrNone(cwd), textOrNone(agent) ?? url.searchParams.get('agent') ?? undefined)
}

function changesReply({ tracker, listed, pendingReviews }: EngineContext): ChangesReply {
  return {
    sessions: listed(),
    repos: tracker.repos,
    archived: loadArchived(),
    dismissed: loadDismissed(),
    viewed: loadViewed(),
    pending: pendingReviews(),
    hooks: hooksInstalled(),
    profileSuggested: [...tracker.atlases.values()].some((atlas) => !atlas.profileSource && !!atlas.suggestedProfile),
    trouble: tracker.trouble,
    ...(!tracker.isSorted && { looking: true }),
  }
}

/**
 * Starts with the whole list, so that a page that reconnects has missed nothing. While the engine is still searching
 * for changes, the list is sent later: the open change may be missing from it.
 */
function openStream({ streamTo, listed, tracker }: EngineContext, response: ServerResponse, page: string | null): void {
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
