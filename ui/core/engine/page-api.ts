import { perAgent } from '../../../common/agent-kinds.ts'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { Atlas } from '../../../common/records/atlas.ts'
import type { Comment, Image } from '../../../common/records/comments.ts'
import type { SessionsReply } from '../../../common/records/work.ts'
import type { EventDetails, PageEvent } from '../../../common/usage-events.ts'
import { currentRepo } from '../change/changes.ts'
import { exportData, exportedPage, pageState, savedAtlas } from '../state/state.ts'
import { readJson, writeJson } from '../state/storage.ts'
import { pageId } from './attention.ts'
import { getJson, postJson } from './requests.ts'
import { readSavedPage, type SavedChange } from './saved-page.ts'

/** Where every view gets its data from: the engine, or the data that a saved page carries. */
export const pageApi = {
  /** The changes, and what the person marked in them and put away. */
  async sessions(): Promise<SessionsReply> {
    return exportedPage ? savedReply() : getJson('/api/sessions')
  },

  async analysis(id: string): Promise<Analysis> {
    if (exportedPage) return savedChange(id).analysis
    const reply = await getJson<Analysis & { error?: string }>(`/api/analysis${queryOf(id)}&page=${pageId}`)
    if (reply.error) throw new Error(reply.error)
    return reply
  },

  /** Tells the engine that this page shows a change now, and has it read before others. */
  async lookAt(id: string): Promise<void> {
    if (!exportedPage) await postJson(`/api/analysis${queryOf(id)}&page=${pageId}`)
  },

  async comments(id: string): Promise<Comment[]> {
    if (exportedPage) return pageComments.load(id) ?? savedChange(id).comments
    return getJson(`/api/comments${queryOf(id)}`)
  },

  /** What is known of the current project's code; null without a project. */
  async atlas(): Promise<Atlas | null> {
    if (exportedPage) return savedAtlas
    const repo = currentRepo()
    return repo ? getJson<Atlas>(`/api/atlas?repo=${encodeURIComponent(repo)}`) : null
  },
}

/** The comments of a saved page as they were changed in it. */
export const pageComments = {
  /** Null when nothing was changed. */
  load(id = pageState.cur ?? ''): Comment[] | null {
    const key = commentsKey(id)
    // Files that were opened from disk share one page storage.
    const own = readJson(`${key}-of`, '') === savedChange(id).hash
    return own ? readJson<Comment[] | null>(key, null) : null
  },
  save(comments: Comment[], id = pageState.cur ?? ''): void {
    writeJson(commentsKey(id), comments)
    writeJson(`${commentsKey(id)}-of`, savedChange(id).hash)
  },
}

const commentsKey = (id: string) => `quillmap-comments-${id}`

let saved: Map<string, SavedChange> | undefined

function savedChange(id: string): SavedChange {
  saved ??= readSavedPage(exportData!)
  const change = saved.get(id)
  if (!change) throw new Error('This page was saved without that change')
  return change
}

/** In a saved page the person's marks live in page storage. */
function savedReply(): SessionsReply {
  saved ??= readSavedPage(exportData!)
  return {
    sessions: [...saved.values()].map((change) => change.item),
    repos: [],
    pending: [],
    archived: readJson('quillmap-archived', {}),
    viewed: readJson('quillmap-viewed', {}),
    dismissed: readJson('quillmap-dismissed', {}),
    hooks: perAgent(() => false),
    profileSuggested: false,
  }
}

/** Ends the path of a request that is about a change. */
export function queryOf(id: string | null): string {
  return `?s=${encodeURIComponent(id ?? '')}`
}

/** The same for the open change. */
export function sessionQuery(): string {
  return queryOf(pageState.cur)
}

/** Notes that something was used. Nobody waits for it, and a saved page tells nobody. */
export function usageEvent<E extends PageEvent>(event: E, ...[props]: EventDetails<E>): void {
  if (!exportedPage) void postJson('/api/usage', { event, props })
}

/** Has the engine read older changes like the newest ones, or stop doing so. Gives whether it will. */
export async function addWork(ids: readonly string[], on: boolean): Promise<boolean> {
  return ids.length === 0 || (await postJson('/api/added-work', { ids, on })).ok
}

/** Where a stored picture or recording is served. */
export function assetUrl({ hash, ext }: Pick<Image, 'hash' | 'ext'>): string {
  return `/api/assets/${hash}.${ext}`
}
