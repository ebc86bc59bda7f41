import type { WorkItem } from '../../common/records/work.ts'

/** What the reading aids need of the shell. */
export interface Upstairs {
  /** Brings the pane into sight where it is hidden. */
  showPane(): void
  /** Has the page show a change's comments as they are now. */
  refreshComments(changeId: string): Promise<void>
  /** Takes a list of changes, or asks the engine for it. */
  applySessions(changes?: WorkItem[]): Promise<void>
  /** Loads and shows what is open. */
  loadCurrentView(): Promise<void>
  /** Opens the first change that the page lists; the Codebase page when there is none. */
  openFirstVisible(): void
  pickProject(repoPath: string): void
  /** Tells the person outside of the page. A click opens the change. */
  notify(title: string, body: string, changeId: string): void
  /** The page has been open for long enough to know news from old. */
  notificationsOn(): boolean
}

/** `startAids` puts them in place. */
export const upstairs = {} as Upstairs
