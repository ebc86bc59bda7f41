import type { WorkItem } from '../../common/records/work.ts'

/** Functions of the shell that the reading aids need. */
export interface HigherLayers {
  /** Shows the pane if it is hidden. */
  showPane(): void
  /** Reloads the comments of a change. */
  refreshComments(changeId: string): Promise<void>
  /** Updates the list of changes. Without `changes`, loads it from the engine. */
  applyChanges(changes?: WorkItem[]): Promise<void>
  /** Loads and shows the open change or the Codebase page. */
  loadCurrentView(): Promise<void>
  /** Opens the first change in the list, or the Codebase page if the list is empty. */
  openFirstVisible(): void
  pickProject(repoPath: string): void
  /** Shows a system notification. A click on it opens the change. */
  notify(title: string, body: string, changeId: string): void
  /** Returns false shortly after the page was opened, when everything would look new. */
  notificationsOn(): boolean
}

/** `startAids` sets the members. */
export const higherLayers = {} as HigherLayers
