import { asText, textOrNone, trimmed } from '../../../common/json-values.ts'
import { cleanPage } from '../../../common/page-info.ts'
import { notifyComments } from '../../agents/runs/agents-host.ts'
import { Refused } from '../../base/refused.ts'
import { whenWritten } from '../../comments/comment-file.ts'
import { addNote, loadNotes, removeNote, sendNotes, updateNote } from '../../comments/page-notes.ts'
import type { WorktreeSession } from '../../work/change/worktree-session.ts'
import { DONE, type Routes } from '../requests/route.ts'

/** Notes on pages that haven't been sent yet. */
export const pageNotesRoutes = {
  'GET /api/notes': ({ change }) => (change ? loadNotes(change.path) : []),

  'POST /api/notes'({ change, body }) {
    const { path } = found(change)
    const [text, page] = [noteText(body.text), cleanPage(body.page)]
    if (!page) throw noText()
    return addNote(path, { text, page, crop: pngOf(body.crop) })
  },

  /** Turns all notes into comments, which the agent gets in one message. */
  async 'POST /api/notes/send'({ engine, change, body }) {
    const { id, path } = found(change)
    await whenWritten(path)
    const { length: count } = sendNotes(path, textOrNone(body.to))
    if (count === 0) throw new Refused('No notes to send.')
    engine.agents.releaseSends(id)
    notifyComments(engine, id)
    engine.agents.sendSoon()
    engine.usage.capture('comment sent', { from: 'browser', on: 'page', comments: count })
    return { ok: true, count }
  },

  'POST /api/notes/:id': ({ change, query: { id = '' }, body }) =>
    updateNote(found(change).path, id, noteText(body.text)),

  'DELETE /api/notes/:id'({ change, query: { id = '' } }) {
    if (change) removeNote(change.path, id)
    return DONE
  },
} satisfies Routes

function found(change: WorktreeSession | undefined): WorktreeSession {
  if (!change) throw new Refused('No such review.')
  return change
}

function noteText(value: unknown): string {
  const text = trimmed(value)
  if (!text) throw noText()
  return text
}

const noText = () => new Refused('Write a note first.')

function pngOf(value: unknown): Buffer | undefined {
  const [, data] = /^data:image\/png;base64,([a-z\d+/=]+)$/i.exec(asText(value)) ?? []
  return data === undefined ? undefined : Buffer.from(data, 'base64')
}
