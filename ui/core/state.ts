import type { Analysis } from '../../common/records/analysis.ts'
import type { WorkItem } from '../../common/records/work.ts'

/** What the page shows. The changes and what is open are set by the shell alone. */
export const pageState = {
  /** Folders of the watched repositories. */
  repos: [] as string[],
  /** In the engine's order; null until the first list is here. */
  changes: null as WorkItem[] | null,
  /** The id of the open change, empty when there is none. */
  open: '',
  /** The latest analysis the page has of each change. */
  analyses: new Map<string, Analysis>(),
  /** Why the open change's analysis could not be fetched. */
  fetchError: '',
}

export function openedChange(): WorkItem | undefined {
  return pageState.changes?.find((change) => change.id === pageState.open)
}
