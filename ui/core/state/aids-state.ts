import type { LocalServer } from '../../../common/records/ai.ts'
import type { ShareLink } from '../../../common/records/shares.ts'
import type { Story } from '../../../common/records/story.ts'
import { perChange } from './per-change.ts'

/** What is open and known in the reading aids, as far as other rooms have to do with it. */
export const aidsState = Object.assign(
  perChange(() => ({
    /** The strip's More popover. */
    stripMore: false,
    /** What the explain sheet is about: a file, or null for the change. */
    explainOpen: null as { file: string | null } | null,
  })),
  {
    mainView: 'map' as 'map' | 'browser',
    stripCollapsed: false,
    /** The story on the strip; another change's counts as none. */
    story: null as (Story & { session: string }) | null,
    storyOff: false,
    /** The person turned AI texts off. */
    aiDisabled: false,
    /** There is a service to go back to from a model of the person's own. */
    hostedAi: false,
    /** Model servers that answer on the person's machine. */
    localServers: [] as readonly LocalServer[],
    /** By walk key. */
    shares: {} as Record<string, ShareLink>,
  },
)

export type AidsState = typeof aidsState
