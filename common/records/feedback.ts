import type { FEEDBACK_KINDS } from '../feedback-kinds.ts'

export type FeedbackKind = (typeof FEEDBACK_KINDS)[number]

/** Feedback to the makers. The engine validates it before sending. */
export interface FeedbackReport {
  message: string
  kind: FeedbackKind | null
  /** Whether the makers may contact the user about it. */
  contactOk: boolean
  /**
   * An image of the window, PNG or JPEG: a data URL from the page, plain Base64 after validation. `text` is "hidden" if
   * the text in it is unreadable.
   */
  screenshot: { data: string; text: 'shown' | 'hidden' } | null
  context: FeedbackContext
}

/** The state of the page, without any names from the user's code. */
export type FeedbackContext = Partial<
  Record<'appVersion' | 'channel' | 'arch' | 'osVersion' | 'theme' | 'ai' | 'aiModel' | 'openedFrom', string> &
    Record<'view' | 'panel' | 'selection' | 'analysis' | 'agent' | 'agentState', string> &
    Record<'windowW' | 'windowH' | 'changeFiles', number>
>
