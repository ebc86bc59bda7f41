import type { AnnotateReplies, AnnotateRequest } from '../../../../common/records/browser.ts'
import { postJson } from '../../../core/engine/requests.ts'
import { browserUrl } from '../../browser/stream/stream.ts'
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
): Promise<(Partial<AnnotateReplies[Op]> & { error?: string }) | undefined> {
  if (!liveState.activeTab) return undefined
  return postJson<AnnotateReplies[Op]>(browserUrl('/annotate'), { ...question, tab: liveState.activeTab }, NOT_READ)
}
