import type { FEEDBACK_KINDS } from '../feedback-kinds.ts'

export type FeedbackKind = (typeof FEEDBACK_KINDS)[number]

/** A note to the makers. The engine sends on only what is sound. */
export interface FeedbackReport {
  message: string
  kind: FeedbackKind | null
  /** The person may be written to about it. */
  contactOk: boolean
  /** A PNG or JPEG of the window in Base64, as a data URL from the page; `text` tells whether its texts can be read. */
  screenshot: { data: string; text: 'shown' | 'hidden' } | null
  context: FeedbackContext
}

/** Where the person was, in words and counts that name nothing of theirs. */
export type FeedbackContext = Partial<
  Record<'appVersion' | 'channel' | 'arch' | 'osVersion' | 'theme' | 'ai' | 'aiModel' | 'openedFrom', string> &
    Record<'view' | 'panel' | 'selection' | 'analysis' | 'agent' | 'agentState', string> &
    Record<'windowW' | 'windowH' | 'changeFiles', number>
>
