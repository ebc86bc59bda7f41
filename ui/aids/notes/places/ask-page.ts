import { engineUrl } from '../../../../common/engine-api.ts'
import type { AnnotateReplies, AnnotateRequest } from '../../../../common/records/browser.ts'
import { openChange } from '../../../core/engine/page-api.ts'
import { type PostReply, postJson } from '../../../core/engine/requests.ts'
import { liveState } from '../../browser/stream/tabs.ts'

export const NOT_READ = 'Couldn’t read the page there'

/** An `AnnotateRequest` without its tab. */
export type PageQuestion = AnnotateRequest extends infer Each
  ? Each extends unknown
    ? Omit<Each, 'tab'>
    : never
  : never

/** Asks the engine about the watched page. Returns undefined if no tab is watched. */
export async function askPage<Op extends keyof AnnotateReplies>(
  question: PageQuestion & { op: Op },
): Promise<PostReply<AnnotateReplies[Op]> | undefined> {
  if (!liveState.activeTab) return undefined
  const url = engineUrl('POST /api/browser/annotate', openChange())
  const body = { ...question, tab: liveState.activeTab } as AnnotateRequest
  return postJson(url, body, NOT_READ) as Promise<PostReply<AnnotateReplies[Op]>>
}
