import type { AnnotateReplies, AnnotateRequest } from '../../../../common/records/browser.ts'
import { postJson } from '../../../core/engine/requests.ts'
import { browserUrl } from '../../browser/stream/stream.ts'
import { liveState } from '../../browser/stream/tabs.ts'

export const NOT_READ = 'Couldn’t read the page there'

/** A question about the watched page, before it is said of which tab. */
export type PageQuestion = AnnotateRequest extends infer Each
  ? Each extends unknown
    ? Omit<Each, 'tab'>
    : never
  : never

/** Has the engine look at the watched page; nothing comes back when none is watched. */
export async function askPage<Op extends keyof AnnotateReplies>(
  question: PageQuestion & { op: Op },
): Promise<(Partial<AnnotateReplies[Op]> & { error?: string }) | undefined> {
  if (!liveState.activeTab) return undefined
  return postJson<AnnotateReplies[Op]>(browserUrl('/annotate'), { ...question, tab: liveState.activeTab }, NOT_READ)
}
