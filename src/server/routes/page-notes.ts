import { asText, textOrNone } from '../../../common/json-values.ts'
import { cleanPage } from '../../../common/page-info.ts'
import type { PageNote } from '../../../common/records/page-notes.ts'
import { notifyComments } from '../../agents/runs/agents-host.ts'
import { whenWritten } from '../../comments/comment-file.ts'
import { addNote, loadNotes, removeNote, sendNotes, updateNote } from '../../comments/page-notes.ts'
import type { WorktreeSession } from '../../work/change/worktree-session.ts'
import type { EngineContext } from '../context/context.ts'
import { type Body, body, json, WITH_PICTURE } from '../requests/http.ts'
import { NEXT, type RouteGroup } from '../requests/route.ts'

type Reply = PageNote | { ok: true; count?: number } | { error: string }

const NO_TEXT: Reply = { error: 'Write a note first.' }

/** Notes on pages that haven't been sent yet: `/api/notes`. */
export const pageNotesRoutes: RouteGroup = async ({ context, request, response, url, change: tracked }) => {
  const [known, id] = /^\/api\/notes(?:\/(\w+))?$/.exec(url.pathname) ?? []
  if (!known) return NEXT
  if (request.method === 'GET' && !id) return json(response, tracked ? loadNotes(tracked.path) : [])
  if (request.method === 'DELETE' && id) {
    if (tracked) removeNote(tracked.path, id)
    return json(response, { ok: true })
  }
  if (request.method !== 'POST') return NEXT
  const given = await body(request, WITH_PICTURE)
  const reply = tracked ? await change(context, tracked, id, given) : { error: 'No such review.' }
  json(response, reply, 'error' in reply ? 400 : 200)
}

async function change(
  context: EngineContext,
  tracked: WorktreeSession,
  id: string | undefined,
  given: Body,
): Promise<Reply> {
  if (id === 'send') return send(context, tracked, textOrNone(given.to))
  const text = textOrNone(given.text)?.trim()
  if (!text) return NO_TEXT
  if (id) return updateNote(tracked.path, id, text)
  const page = cleanPage(given.page)
  return page ? addNote(tracked.path, { text, page, crop: pngOf(given.crop) }) : NO_TEXT
}

/** Turns all notes into comments, which the agent gets in one message. */
async function send(context: EngineContext, tracked: WorktreeSession, to: string | undefined): Promise<Reply> {
  await whenWritten(tracked.path)
  const { length: count } = sendNotes(tracked.path, to)
  if (count === 0) return { error: 'No notes to send.' }
  context.releaseSends(tracked.id)
  notifyComments(context, tracked.id)
  context.sendSoon()
  context.usage.capture('comment sent', { from: 'browser', on: 'page', comments: count })
  return { ok: true, count }
}

function pngOf(value: unknown): Buffer | undefined {
  const [, data] = /^data:image\/png;base64,([a-z\d+/=]+)$/i.exec(asText(value)) ?? []
  return data === undefined ? undefined : Buffer.from(data, 'base64')
}
