import type { Analysis } from '../../common/records/analysis.ts'
import type { Comment } from '../../common/records/comments.ts'
import type { WorkItem } from '../../common/records/work.ts'
import type { Theme } from './state.ts'

/** What review and aids call of the shell. */
export interface ShellPort {
  /** Opens a change, or the Codebase page with "atlas". */
  openChange(id: string): void
  /** Takes a list of changes, or asks the engine for it. */
  applySessions(changes?: WorkItem[]): Promise<void>
  /** Loads and shows what is open. `reason` says why, when it isn't the person. */
  loadCurrentView(reason?: string): Promise<void>
  /** Puts an analysis and its comments on screen. */
  applyAnalysis(analysis: Analysis, comments: Comment[]): void
  /** Has the page show a change's comments as they are now. */
  refreshComments(change: string): Promise<void>
  pickProject(repoPath: string): void
  /** Opens the first change that the page lists; the Codebase page when there is none. */
  openFirstVisible(): void
  /** Has the engine read a project's code again, and tells the person what came of that. */
  rescan(repoPath: string): Promise<void>
  /** Opens the selected file in the person's editor, else the worktree. */
  requestOpenInEditor(): void
  /** Copies the path of the selected file. */
  copyFilePath(): void
  /** Goes to the next (1) or previous (-1) file in review order. */
  stepFile(step: 1 | -1, unviewedOnly: boolean, markCurrent?: boolean): void
  openFilePicker(): void
  applyLayout(): void
  /** Brings the pane into sight where it is hidden. */
  showPane(): void
  /** Has the marks on the gutters placed with the next frame. */
  scheduleMarks(): void
  setTheme(theme: Theme): void
  /** Tells the person outside of the page. A click opens the change; with "#agent" behind its id, at its conversation. */
  notify(title: string, body: string, session: string): void
  /** The page has been open for long enough to know news from old. */
  notificationsOn(): boolean
}

export const shellDefaults: ShellPort = {
  openChange() {},
  async applySessions() {},
  async loadCurrentView() {},
  applyAnalysis() {},
  async refreshComments() {},
  pickProject() {},
  openFirstVisible() {},
  async rescan() {},
  requestOpenInEditor() {},
  copyFilePath() {},
  stepFile() {},
  openFilePicker() {},
  applyLayout() {},
  showPane() {},
  scheduleMarks() {},
  setTheme() {},
  notify() {},
  notificationsOn: () => false,
}
