import type { Comment, CommentTurn } from '../../common/records/comments.ts'
import type { MapNode } from '../../common/records/map.ts'
import type { Html } from '../kit/markup/html.ts'

/** What map, pane and diff need of the rooms above them, which draw into them what helps to read a change. */
export interface Upstairs {
  /** Brings the pane into sight where it is hidden. */
  showPane(): void
  /** Has the page show a change's comments as they are now. */
  refreshComments(changeId: string): Promise<void>
  openSetup(step: 'agents'): void
  /** Offers who could write AI texts. */
  openAiSheet(): void
  /** The Code tab of an unchanged file. */
  renderImpactDetail(node: MapNode): Html

  // Risks
  renderMustRisks(): Html
  renderWorthChecking(): Html
  renderNotAProblem(): Html
  /** By the new line that each stands above; 0 is above the hunk. */
  riskCardsForFile(path: string, hunk: number, hunks: number, lines: readonly number[]): ReadonlyMap<number, Html>

  // Walkthroughs
  openWalkthrough(): Promise<void>
  leaveWalkthrough(): void
  goToStep(step: number): void
  /** The walkthrough's tile in the overview, and its tab's name. */
  renderWalkTile(): Html
  walkthroughTabTitle(): Html
  renderWalkHeader(): Html
  /** Intro, end and overview of the parts. */
  renderWalkHero(): Html
  renderCommentWalkStep(): Html
  /** The mark of a step that begins at a hunk, and of one that the reviewer added at a line. */
  stepMarkHtml(path: string, hunk: number): Html
  userStepMarkHtml(path: string, line: number): Html
  commentWalkLinkHtml(comment: Comment, turn: CommentTurn): Html
  /** Fits the routes of steps that were drawn in an element to its width. */
  fitRoutes(el: Element): void

  // Live browser
  /** A tab of the change's agents changed a moment ago. */
  agentBrowsing(): boolean
  refreshBrowser(): Promise<void>
  /** The notes that are being placed on a page. While it is on, the pane shows them. */
  noteTray: { on(): boolean; trayTitle(): string; count(): number; trayHtml(): Html }
}

/** `startReview` puts them in place. */
export const upstairs = {} as Upstairs
