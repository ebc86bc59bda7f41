import type {
  CommentWalk,
  CommentWalkReply,
  WalkPlanReply,
  WalkthroughReply,
} from '../../../common/records/walkthrough.ts'
import { storySettings } from '../../ai/models/model-settings.ts'
import { NO_CONTEXT } from '../../ai/prompts/write-options.ts'
import { commentWalk, commentWalks } from '../../ai/walks/comment-walk.ts'
import { walkEdit } from '../../ai/walks/walk-edit.ts'
import { walkPlan } from '../../ai/walks/walk-plan.ts'
import { walkthrough } from '../../ai/walks/walkthrough.ts'
import type { WriteReply } from '../../ai/write-runs.ts'
import { readComments } from '../../comments/comment-file.ts'
import { body, json } from '../requests/http.ts'
import { type ChangeRouteGroup, NEXT } from '../requests/route.ts'
import { partAt, type TextRequest, textRoutes } from '../requests/text-routes.ts'

/** Walkthroughs of a change and of an agent's answer to a comment: `/api/walkthrough` and others. */
export const walkthroughRoutes: ChangeRouteGroup = async (call) => {
  const { context, request, response, url, change } = call
  const { pathname, searchParams } = url
  if (pathname === '/api/comment-walks') {
    const kept = new Set(readComments(change.path).map(({ id }) => id))
    return json(response, { walks: commentWalks(change.repo, change.path).filter(({ id }) => kept.has(id)) })
  }
  if (pathname === '/api/comment-walk' && storySettings()) {
    const isThere = readComments(change.path).some(({ id }) => id === searchParams.get('id'))
    if (!isThere) return json(response, { error: 'No such comment.' }, 404)
  }
  if (pathname !== '/api/walkthrough/edit') return readWalks(call)
  if (request.method !== 'POST') return NEXT

  const edit = await body(request)
  const settings = storySettings()
  const written = settings && context.writeOptions(change, settings)
  const options = written && { ...written, context: NO_CONTEXT, generate: false }
  const part = options && typeof edit.part === 'number' ? await partAt(options, edit.part) : undefined
  const edited = options && (await walkthrough({ ...options, part, edit: walkEdit(edit, change.analysis) }))
  if (edited) json(response, { ok: true, walkthrough: edited })
  else json(response, { error: 'No walkthrough.' }, 400)
}

const readWalks = textRoutes({
  '/api/walk-plan': async ({ context, written, changeKey, go, force }): Promise<WalkPlanReply> => {
    const reply = await context.readOrWrite(`plan|${changeKey}`, {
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

  '/api/walkthrough': async ({ context, url, written, changeKey, go, force }): Promise<WalkthroughReply> => {
    const place = url.searchParams.get('part')
    const part = place ? await partAt(written, place) : undefined
    if (place && !part) return { state: 'none' }
    const options = { ...written, part }
    const reply = await context.readOrWrite(place ? `${changeKey}|${place}` : changeKey, {
      read: () => walkthrough({ ...options, generate: false }),
      isCurrent: ({ stale }) => !stale,
      write(onPartial) {
        context.usage.capture('walkthrough written', { kind: 'change' })
        return walkthrough({ ...options, generate: true, force, onPartial })
      },
      go,
      force,
      orLast: true,
    })
    return withWalk(reply)
  },

  '/api/comment-walk': async ({
    context,
    change,
    url,
    written: { settings, complete },
    go,
    force,
  }: TextRequest): Promise<CommentWalkReply> => {
    const [id, turnAt = ''] = ['id', 'at'].map((name) => url.searchParams.get(name) ?? '')
    const comment = readComments(change.path).find((one) => one.id === id)!
    const { repo, path: worktree, base } = change
    const options = { repo, worktree, base, comment, turnAt, settings, complete }
    const reply = await context.readOrWrite(`${change.id}|cw|${id}|${turnAt}`, {
      read: () => commentWalk({ ...options, generate: false }),
      isFinal: (walk) => walk === 'missing',
      write(onPartial) {
        context.usage.capture('walkthrough written', { kind: 'comment' })
        return commentWalk({ ...options, generate: true, force, onPartial })
      },
      go,
      force,
    })
    if (reply.state === 'ready' && reply.text === 'missing') return { state: 'missing' }
    return withWalk(reply as WriteReply<CommentWalk>)
  },
})

/** Renames the reply's text to `walkthrough`. */
function withWalk<T>(reply: WriteReply<T>) {
  if (reply.state === 'ready') return { state: reply.state, walkthrough: reply.text }
  if (reply.state !== 'working') return reply
  return { state: reply.state, ...(reply.partial && { walkthrough: reply.partial }) }
}
