import type { CommentWalk } from '../../../common/records/walkthrough.ts'
import { storySettings } from '../../ai/models/model-settings.ts'
import { NO_CONTEXT } from '../../ai/prompts/write-options.ts'
import { commentWalk, commentWalks } from '../../ai/walks/comment-walk.ts'
import { walkEdit } from '../../ai/walks/walk-edit.ts'
import { walkPlan } from '../../ai/walks/walk-plan.ts'
import { walkthrough } from '../../ai/walks/walkthrough.ts'
import type { WriteReply } from '../../ai/write-runs.ts'
import { Refused } from '../../base/refused.ts'
import { readComments } from '../../comments/comment-file.ts'
import type { ChangeRoutes } from '../requests/route.ts'
import { partAt, textRoutes } from '../requests/text-routes.ts'

/** Walkthroughs of a change and of an agent's answer to a comment. */
export const walkthroughRoutes = {
  'GET /api/comment-walks'({ change }) {
    const kept = new Set(readComments(change.path).map(({ id }) => id))
    return { walks: commentWalks(change.repo, change.path).filter(({ id }) => kept.has(id)) }
  },

  async 'POST /api/walkthrough/edit'({ engine, change, body }) {
    const settings = storySettings()
    const written = settings && engine.texts.writeOptions(change, settings)
    const options = written && { ...written, context: NO_CONTEXT, generate: false }
    const part = options && typeof body.part === 'number' ? await partAt(options, body.part) : undefined
    const edited = options && (await walkthrough({ ...options, part, edit: walkEdit(body, change.analysis) }))
    if (!edited) throw new Refused('No walkthrough.')
    return { ok: true, walkthrough: edited }
  },

  ...textRoutes({
    async 'GET /api/walk-plan'({ engine, written, changeKey, go, force }) {
      const reply = await engine.texts.readOrWrite(`plan|${changeKey}`, {
        read: () => walkPlan({ ...written, generate: false }),
        write: () => walkPlan({ ...written, generate: true, force }),
        isFinal: (plan) => plan === 'small',
        go,
        force,
        orLast: true,
      })
      if (reply.state !== 'ready') return reply.state === 'working' ? { state: 'working' } : reply
      return reply.text === 'small' ? { state: 'small' } : { state: 'ready', plan: reply.text }
    },

    async 'GET /api/walkthrough'({ engine, written, changeKey, go, force, query: { part: place } }) {
      const part = place ? await partAt(written, place) : undefined
      if (place && !part) return { state: 'none' }
      const options = { ...written, part }
      const reply = await engine.texts.readOrWrite(place ? `${changeKey}|${place}` : changeKey, {
        read: () => walkthrough({ ...options, generate: false }),
        isCurrent: ({ stale }) => !stale,
        write(onPartial) {
          engine.usage.capture('walkthrough written', { kind: 'change' })
          return walkthrough({ ...options, generate: true, force, onPartial })
        },
        go,
        force,
        orLast: true,
      })
      return withWalk(reply)
    },

    async 'GET /api/comment-walk'({ engine, change, written: { settings, complete }, go, force, query }) {
      const { id, at: turnAt = '' } = query
      const comment = readComments(change.path).find((one) => one.id === id)
      if (!comment) throw new Refused('No such comment.', 404)
      const { repo, path: worktree, base } = change
      const options = { repo, worktree, base, comment, turnAt, settings, complete }
      const reply = await engine.texts.readOrWrite(`${change.id}|cw|${id}|${turnAt}`, {
        read: () => commentWalk({ ...options, generate: false }),
        isFinal: (walk) => walk === 'missing',
        write(onPartial) {
          engine.usage.capture('walkthrough written', { kind: 'comment' })
          return commentWalk({ ...options, generate: true, force, onPartial })
        },
        go,
        force,
      })
      if (reply.state === 'ready' && reply.text === 'missing') return { state: 'missing' }
      return withWalk(reply as WriteReply<CommentWalk>)
    },
  }),
} satisfies ChangeRoutes

/** Renames the reply's text to `walkthrough`. */
function withWalk<T>(reply: WriteReply<T>) {
  if (reply.state === 'ready') return { state: reply.state, walkthrough: reply.text }
  if (reply.state !== 'working') return reply
  return { state: reply.state, ...(reply.partial && { walkthrough: reply.partial }) }
}
