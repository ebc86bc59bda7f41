import type { LocalServer } from '../../../common/records/ai.ts'
import type { ShareLink } from '../../../common/records/shares.ts'
import type { Story } from '../../../common/records/story.ts'
import { perChange } from './per-change.ts'

/** State of the reading aids that other parts of the page use. */
export const aidsState = Object.assign(
  perChange(() => ({
    /** Whether the strip's More popover is open. */
    stripMore: false,
    /** The open explanation: of a file, or of the whole change if `file` is null. */
    explainOpen: null as { file: string | null } | null,
  })),
  {
    mainView: 'map' as 'map' | 'browser',
    stripCollapsed: false,
    /** May belong to another change: use `openStory`. */
    story: null as (Story & { session: string }) | null,
    storyOff: false,
    /** The user has turned off AI texts. */
    aiDisabled: false,
    /** The hosted AI is available as an alternative to a local model. */
    hostedAi: false,
    /** Model servers running on this machine. */
    localServers: [] as readonly LocalServer[],
    /** By walkthrough key. */
    shares: {} as Record<string, ShareLink>,
  },
)

export type AidsState = typeof aidsState
