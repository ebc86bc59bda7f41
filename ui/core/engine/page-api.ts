import { perAgent } from '../../../common/agent-kinds.ts'
import { engineUrl } from '../../../common/engine-api.ts'
import type { Analysis } from '../../../common/records/analysis.ts'
import type { Atlas } from '../../../common/records/atlas.ts'
import type { Comment, Image } from '../../../common/records/comments.ts'
import type { ChangesReply } from '../../../common/records/work.ts'
import type { EventDetails, PageEvent } from '../../../common/usage-events.ts'
import { currentRepo } from '../change/changes.ts'
import { exportData, exportedPage, pageState, savedAtlas } from '../state/state.ts'
import { readJson, writeJson } from '../state/storage.ts'
import { pageId } from './attention.ts'
import { getJson, postJson } from './requests.ts'
import { saveMarks } from './save-marks.ts'
import { readSavedPage, type SavedChange } from './saved-page.ts'

/** The data source of all views: the engine, or the data embedded in a saved page. */
export const pageApi = {
  /** The list of changes, with the user's marks and archive. */
  async changes(): Promise<ChangesReply> {
    return exportedPage ? savedReply() : getJson(engineUrl('GET /api/sessions'))
  },

  async analysis(id: string): Promise<Analysis> {
    if (exportedPage) return savedChange(id).analysis
    const reply: Analysis & { error?: string } = await getJson(engineUrl('GET /api/analysis', { s: id, page: pageId }))
    if (reply.error) throw new Error(reply.error)
    return reply
  },

  /** Tells the engine which change is open, so that it is analyzed first. */
  async reportOpen(id: string): Promise<void> {
    if (!exportedPage) await postJson(engineUrl('POST /api/analysis', { s: id, page: pageId }))
  },

  async comments(id: string): Promise<Comment[]> {
    if (exportedPage) return pageComments.load(id) ?? savedChange(id).comments
    return getJson(engineUrl('GET /api/comments', { s: id }))
  },

  /** The atlas of the current project, or null without one. */
  async atlas(): Promise<Atlas | null> {
    if (exportedPage) return savedAtlas
    const repo = currentRepo()
    return repo ? getJson(engineUrl('GET /api/atlas', { repo })) : null
  },
}

/** Comments edited in a saved page, kept in local storage. */
export const pageComments = {
  /** Returns null if the comments were never edited. */
  load(id = pageState.openId ?? ''): Comment[] | null {
    const key = commentsKey(id)
    // All files opened from disk share one local storage, so compare the hash.
    const own = readJson(`${key}-of`, '') === savedChange(id).hash
    return own ? readJson<Comment[] | null>(key, null) : null
  },
  save(comments: Comment[], id = pageState.openId ?? ''): void {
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

/** Saved pages keep the user's marks in local storage. */
function savedReply(): ChangesReply {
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

/** Selects the open change in an `engineUrl`. */
export const openChange = () => ({ s: pageState.openId ?? '' })

/** Records a usage event. Does nothing in saved pages. */
export function usageEvent<E extends PageEvent>(event: E, ...[props]: EventDetails<E>): void {
  if (!exportedPage) void postJson(engineUrl('POST /api/usage'), { event, props })
}

/** Turns the analysis of older changes on or off. */
export async function addWork(ids: readonly string[], on: boolean): Promise<void> {
  if (ids.length > 0) await saveMarks(engineUrl('POST /api/added-work'), { ids, on })
}

export function assetUrl({ hash, ext }: Pick<Image, 'hash' | 'ext'>): string {
  return engineUrl('GET /api/assets/:name', { name: `${hash}.${ext}` })
}
