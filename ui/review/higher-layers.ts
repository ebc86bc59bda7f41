import type { Comment, CommentTurn } from '../../common/records/comments.ts'
import type { MapNode } from '../../common/records/map.ts'
import type { Html } from '../kit/markup/html.ts'

/**
 * Functions that this folder needs from higher layers. Most of them show reading aids in the map, the pane and the
 * diff.
 */
export interface HigherLayers {
  /** Shows the pane if it is hidden. */
  showPane(): void
  /** Reloads a change's comments, and redraws everything that shows them. */
  refreshComments(changeId: string): Promise<void>
  openSetup(step: 'agents'): void
  /** Offers ways to turn on AI texts. */
  openAiSheet(): void
  /** The Code tab of an unchanged file. */
  renderImpactDetail(node: MapNode): Html

  // Risks
  renderMustRisks(): Html
  renderWorthChecking(): Html
  renderNotAProblem(): Html
  /** By the new number of the line that each card is above. 0 is above the hunk. */
  riskCardsForFile(path: string, hunk: number, hunks: number, lines: readonly number[]): ReadonlyMap<number, Html>

  // Walkthroughs
  openWalkthrough(): Promise<void>
  leaveWalkthrough(): void
  goToStep(step: number): void
  /** The walkthrough's tile in the overview, and the name of its tab. */
  renderWalkTile(): Html
  walkthroughTabTitle(): Html
  renderWalkHeader(): Html
  /** The intro, the end and the overview of the parts. */
  renderWalkHero(): Html
  renderCommentWalkStep(): Html
  /** Marks a step that starts at a hunk, and one that the user added at a line. */
  stepMarkHtml(path: string, hunk: number): Html
  userStepMarkHtml(path: string, line: number): Html
  commentWalkLinkHtml(comment: Comment, turn: CommentTurn): Html
  /** Fits the routes of walkthrough steps in an element to its width. */
  fitRoutes(el: Element): void

  // The agents' browser
  /** Whether an agent of the change has just used one of its tabs. */
  agentBrowsing(): boolean
  refreshBrowser(): Promise<void>
  /** The notes that the user is placing on a page. While it is on, the pane shows them. */
  noteTray: { on(): boolean; trayTitle(): string; count(): number; trayHtml(): Html }
}

/** Filled in by `startReview`. */
export const higherLayers = {} as HigherLayers
