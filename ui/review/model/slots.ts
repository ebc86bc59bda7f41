import type { Comment } from '../../../common/records/comments.ts'
import type { MapNode } from '../../../common/records/map.ts'
import {
  type Issue,
  type LineSelection,
  type ReviewPort,
  reviewDefaults,
  type ThreadState,
} from '../../core/review-port.ts'
import { type Html, html } from '../../kit/html.ts'

/** The comments of one place, taken together. */
export interface CommentsSummary {
  /** The most pressing state among them, and how many have it. */
  state: ThreadState
  n: number
  tip: string
  glyph: Html
}

/** Asked of issues, conversations, composer and tabs, which may not be there yet. */
export interface Slots
  extends Pick<
    ReviewPort,
    | 'collectIssues'
    | 'fileIssues'
    | 'issueByKey'
    | 'issueTitle'
    | 'repoUsuallyText'
    | 'threadState'
    | 'needsAnswer'
    | 'isMessage'
    | 'lastAgentTurn'
    | 'agentNameOf'
    | 'stripAgentTags'
    | 'inlineMarkdown'
    | 'lineMarkdown'
    | 'agentTabAvailable'
    | 'openAgentTab'
    | 'renderComposer'
    | 'focusComposer'
  > {
  // Issues
  nodeIssues(node: MapNode): Issue[]
  /** By the line that each has a place on. */
  issuesByLine(file: string): ReadonlyMap<number, Issue[]>
  /** `count` is how many places the row speaks of; all of them, unless given. */
  issueRowHtml(issue: Issue, count?: number): Html
  /** The card under a line. */
  issueCardHtml(issue: Issue, file: string, line: number): Html
  fixButtonHtml(key: string): Html

  // Conversations
  /** Nothing for no comments. */
  commentsSummary(comments: readonly Comment[]): CommentsSummary | undefined
  /** "↩2 new"; empty without new answers. */
  unseenCountText(comments: readonly Comment[]): string
  /** `loc` has the card tell its place, as a button. */
  renderThreadCard(comment: Comment, outdated?: boolean, options?: { loc?: boolean }): Html
  /** The conversation is done and shown as one line. */
  threadFolded(comment: Comment): boolean
  /** Ways to hand all open comments to an agent, below their list. */
  promptLinksHtml(): Html

  // Beside the lines of a diff
  /** What can be done with the selected lines; nothing while they are being explained. */
  selectionChipHtml(): Html
  /** Explanations of selected lines, by the line that they end at. */
  whyCardsHtml(file: string): ReadonlyMap<number, Html>
  /** Selects from one line, where the selection began, to another. */
  selectLines(file: string, anchor: number, other: number): void
  clearLineSelection(): void
  /** Begins a comment on these lines, else on the selected ones. */
  composeOnSelection(range?: Pick<LineSelection, 'file' | 'from' | 'to'>): void
  /** Looks up the name or module that was clicked in a row of code. */
  goToDefinition(token: HTMLElement, row: HTMLElement): void

  // Bodies of the pane
  renderPeek(): Html
  renderUsagesTab(): Html
  renderSchemaTab(): Html
  renderFlowTab(): Html
  /** Draws the Agent tab into the pane, and keeps what of it is unchanged. */
  renderAgentTab(): void
}

const nothing = () => html``

const empty: Slots = {
  ...reviewDefaults,
  nodeIssues: () => [],
  issuesByLine: () => new Map(),
  issueRowHtml: nothing,
  issueCardHtml: nothing,
  fixButtonHtml: nothing,
  commentsSummary: () => undefined,
  unseenCountText: () => '',
  renderThreadCard: nothing,
  threadFolded: () => false,
  promptLinksHtml: nothing,
  selectionChipHtml: nothing,
  whyCardsHtml: () => new Map(),
  selectLines() {},
  clearLineSelection() {},
  composeOnSelection() {},
  goToDefinition() {},
  renderPeek: nothing,
  renderUsagesTab: nothing,
  renderSchemaTab: nothing,
  renderFlowTab: nothing,
  renderAgentTab() {},
}

/** Whoever builds one of these puts it in place when the page starts. */
export const slots: Slots = { ...empty }

/** Somebody has put this in place. Controls that lead to it are shown only then. */
export function hasSlot(name: keyof Slots): boolean {
  return slots[name] !== empty[name]
}
