import type { AnalysisSummary } from '../../common/records/analysis.ts'
import type { Comment, CommentTurn } from '../../common/records/comments.ts'
import type { PatternFinding } from '../../common/records/findings.ts'
import type { EntryNode, MapNode } from '../../common/records/map.ts'
import { type Html, html } from '../kit/html.ts'
import type { Severity } from '../kit/icons.ts'
import type { LineState, Token } from '../text/highlight.ts'
import type { Language } from '../text/languages.ts'
import { type Closable, neverOpen } from './closable.ts'
import type { LineSelection } from './review-state.ts'
import type { PanelTab } from './state.ts'

/** Nodes and edges (by their position in the analysis) that belong together on the map. */
export interface RouteGraph {
  nodes: ReadonlySet<string>
  edges: ReadonlySet<number>
}

/** Findings about one concern that say the same. */
export interface Issue {
  /** Names it everywhere; dismissing stores it. */
  key: string
  concern: string
  note: string
  variant: string
  /** The worst of its findings. */
  sev: Severity
  patterns: PatternFinding[]
  locations: PatternFinding['locations']
  rules: NonNullable<PatternFinding['rules']>
  baseline: PatternFinding['baseline']
}

/** How a conversation stands, the most pressing first. */
export type ThreadState = 'new' | 'replied' | 'working' | 'received' | 'waiting' | 'seen'

/** The comments of one place, taken together. */
export interface CommentsSummary {
  /** The most pressing state among them, and how many have it. */
  state: ThreadState
  n: number
  tip: string
  glyph: Html
}

/** What the Agent tab's button does. */
export interface AgentSendAction {
  label: string
  hint: string
  tip: string
  /** Gives whether somebody has the text now. */
  run?(text: string): Promise<boolean>
  alt?: { label: string; run(text: string): Promise<boolean> }
}

type ReviewStep =
  | 'why'
  | 'lines'
  | 'composer'
  | 'group'
  | 'legend'
  | 'menus'
  | 'agentTab'
  | 'issueCard'
  | 'issue'
  | 'homeFilter'
  | 'peek'
  | 'node'

/** What others call of map, pane and comments. */
export interface ReviewPort {
  /** The room's steps of what Escape closes. */
  closing: Record<ReviewStep, Closable>

  // Selection
  /** Makes these the selected path; none clears the selection. Draws nothing. */
  setSelectionPath(ids: string[]): void
  /** Selects a node as a click on its box does. */
  selectNode(id: string, tab?: PanelTab): void
  nodeById(id: string): MapNode | undefined
  /** The file that the Code tab shows for a node. */
  codeFileOf(node: MapNode): string | undefined
  panelTabs(node: MapNode): { tab: PanelTab; label: string }[]
  defaultTab(node: MapNode): PanelTab
  /** Shows a file of the change. A line also becomes the place of a new comment, unless `compose` is false. */
  openFileAt(path: string, line?: number, options?: { compose?: boolean }): void
  /** Unfolds a section of the overview and goes there. */
  showSection(section: 'risks' | 'files' | 'issues'): void

  // Map
  mapControls: { fit(): void; zoomBy(factor: number): void; zoomTo(scale: number): void }
  resetLayout(): void
  toggleMinimap(): void
  setChangedOnly(on: boolean): void
  toggleWide(): void
  /** What the selection lights up; null without one. */
  focusGraph(): RouteGraph | null
  /** The files among it. */
  mapFiles(): string[]
  /** By the entry point's id. */
  entryTraces(): ReadonlyMap<string, RouteGraph>
  entriesReaching(id: string): EntryNode[]
  /** "writes orders, customers" and the like, for the effects of these nodes. */
  effectPhrases(nodeIds: Iterable<string>, edgeIndices?: ReadonlySet<number>): string[]
  /** The columns that the change gives a table; empty when it gives none. */
  tableShapeLine(table: string): string

  // Pane
  /** The pane's rows that can take the focus, in order. */
  panelRows(): HTMLElement[]
  /** Has the pane take the focus when it is drawn next, if that is soon. */
  takeFocus(): void
  /** Scrolls the pane only as far as needed. */
  scrollIntoPane(el: Element): void
  /** The lines of whole files are out of date. */
  forgetFileLines(): void
  /** The lines of a worktree's file, once `loadRefSource` has loaded them. */
  sourceLines(file: string): readonly string[] | undefined
  loadRefSource(file: string): Promise<boolean>
  /** Without the empty one after a last line break. */
  lineCount(lines: readonly string[]): number
  reviewFileOrder(): readonly string[]
  /** Goes to the next (1) or previous (-1) issue or comment. */
  gotoAttention(step: 1 | -1, kind?: 'issue' | 'answer' | 'comment'): void
  /** Shows what changed in a file since it was viewed, or its whole change; without a mode, as at first. */
  setSinceMode(path: string, mode?: 'since' | 'whole'): void

  // Diff
  /** The diff in the pane. */
  currentDiff(): HTMLElement | null
  /** Has a file's diff open at its first change. */
  forgetDiffCursor(path: string): void
  moveCursorLine(delta: number): void
  moveToChangeBlock(direction: 1 | -1): void
  expandNearestFold(): void
  activateCursorRow(): void
  commentAtCursor(): void
  selectCursorLine(): void
  extendSelection(delta: number): void
  explainSelectedLines(): void
  /** Begins a comment on these lines, else on the selected ones. */
  composeOnSelection(range?: Pick<LineSelection, 'file' | 'from' | 'to'>): void
  /** Selects from one line, where the selection began, to another. */
  selectLines(file: string, anchor: number, other: number): void
  clearLineSelection(): void
  /** What can be done with the selected lines; nothing while they are being explained. */
  selectionChipHtml(): Html
  /** Explanations of selected lines, by the line that they end at. */
  whyCardsHtml(file: string): ReadonlyMap<number, Html>
  /** Looks up the name or module that was clicked in a row of code. */
  goToDefinition(token: HTMLElement, row: HTMLElement): void

  // Bodies of the pane
  /** The file that is looked at, without its lines: `drawPeek` fills them in after each drawing of the pane. */
  renderPeek(): Html
  drawPeek(): void
  renderUsagesTab(): Html
  renderSchemaTab(): Html
  renderFlowTab(): Html
  /** The Agent tab, with an empty list: `drawTalk` fills it. */
  renderAgentTab(): Html
  /** Brings up to date what of the conversations isn't markup. Call it after each drawing of the pane. */
  drawTalk(): void

  // Comments and agents
  addComment(first: boolean): void
  focusComposer(): void
  startReply(id: string): void
  cancelReply(): void
  sendReply(): void
  setCommentStatus(id: string, status: Comment['status']): void
  markCommentsSeen(ids: string[]): void
  openThread(id: string): void
  copyPrompt(): void
  dispatchToAgent(): void
  /** Sends an agent what waits for it, once the person has confirmed. */
  sendWaitingNow(agentKey: string): void
  agentTabAvailable(): boolean
  openAgentTab(focus?: boolean): void
  agentSendAction(): AgentSendAction
  sendAgentMessage(alt?: boolean): void
  /** The Agents section of a change's menu. */
  renderAgentsMenu(): Html
  /** How an agent can be asked to fix something in this change. */
  fixAction(): { label: string; mode: 'ask' | 'copy' }
  /** Puts a prepared request into the composer of a place, behind what was begun there. Neither opens nor sends it. */
  addRequest(request: string, place: { file: string; line?: number }): void
  renderComposer(options?: { label?: string }): Html

  // Issues
  collectIssues(includeDismissed?: boolean): readonly Issue[]
  /** Without those that are only new. */
  fileIssues(file: string): readonly Issue[]
  nodeIssues(node: MapNode): readonly Issue[]
  /** By the line that each has a place on. */
  issuesByLine(file: string): ReadonlyMap<number, readonly Issue[]>
  issueByKey(key: string): Issue | undefined
  issueCounts(change: string, summary: AnalysisSummary | null): { bad: number; warn: number }
  issueTitle(issue: Issue): string
  /** `count` is how many places the row speaks of; all of them, unless given. */
  issueRowHtml(issue: Issue, count?: number): Html
  /** The card under a line. */
  issueCardHtml(issue: Issue, file: string, line: number): Html
  fixButtonHtml(key: string): Html

  // Conversations
  isMessage(comment: Comment): boolean
  needsAnswer(comment: Comment): boolean
  lastAgentTurn(comment: Comment): CommentTurn | undefined
  agentNameOf(comment: Comment): string
  threadState(comment: Comment): ThreadState
  /** The mark of a file's comments in the Files tree. */
  treeCommentMark(comments: Comment[]): Html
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
  renderFileDiff(path: string): Html

  // Texts and code
  /** One line of markdown, without the mark of a heading or list. */
  lineMarkdown(text: string): Html
  inlineMarkdown(text: string): Html
  highlightLanguage(path: string): Language
  tokenizeLine(text: string, language: Language, state: LineState): { toks: Token[]; st: LineState }
  renderTokens(tokens: readonly Token[]): Html
}

const none = () => undefined
const nothing = () => html``
const text = (value: string) => html`${value}`

export const reviewDefaults: ReviewPort = {
  closing: neverOpen(
    'why',
    'lines',
    'composer',
    'group',
    'legend',
    'menus',
    'agentTab',
    'issueCard',
    'issue',
    'homeFilter',
    'peek',
    'node',
  ),
  setSelectionPath() {},
  selectNode() {},
  nodeById: none,
  codeFileOf: none,
  panelTabs: () => [],
  defaultTab: () => 'flow',
  openFileAt() {},
  showSection() {},
  mapControls: { fit() {}, zoomBy() {}, zoomTo() {} },
  resetLayout() {},
  toggleMinimap() {},
  setChangedOnly() {},
  toggleWide() {},
  focusGraph: () => null,
  mapFiles: () => [],
  entryTraces: () => new Map(),
  entriesReaching: () => [],
  effectPhrases: () => [],
  tableShapeLine: () => '',
  panelRows: () => [],
  takeFocus() {},
  scrollIntoPane() {},
  forgetFileLines() {},
  sourceLines: none,
  loadRefSource: async () => false,
  lineCount: (lines) => lines.length,
  reviewFileOrder: () => [],
  gotoAttention() {},
  setSinceMode() {},
  currentDiff: () => null,
  forgetDiffCursor() {},
  moveCursorLine() {},
  moveToChangeBlock() {},
  expandNearestFold() {},
  activateCursorRow() {},
  commentAtCursor() {},
  selectCursorLine() {},
  extendSelection() {},
  explainSelectedLines() {},
  composeOnSelection() {},
  selectLines() {},
  clearLineSelection() {},
  selectionChipHtml: nothing,
  whyCardsHtml: () => new Map(),
  goToDefinition() {},
  renderPeek: nothing,
  drawPeek() {},
  renderUsagesTab: nothing,
  renderSchemaTab: nothing,
  renderFlowTab: nothing,
  renderAgentTab: nothing,
  drawTalk() {},
  addComment() {},
  focusComposer() {},
  startReply() {},
  cancelReply() {},
  sendReply() {},
  setCommentStatus() {},
  markCommentsSeen() {},
  openThread() {},
  copyPrompt() {},
  dispatchToAgent() {},
  sendWaitingNow() {},
  agentTabAvailable: () => false,
  openAgentTab() {},
  agentSendAction: () => ({ label: '', hint: '', tip: '' }),
  sendAgentMessage() {},
  renderAgentsMenu: nothing,
  fixAction: () => ({ label: 'Copy fix prompt', mode: 'copy' }),
  addRequest() {},
  renderComposer: nothing,
  collectIssues: () => [],
  fileIssues: () => [],
  nodeIssues: () => [],
  issuesByLine: () => new Map(),
  issueByKey: none,
  issueCounts: () => ({ bad: 0, warn: 0 }),
  issueTitle: (issue) => issue.note,
  issueRowHtml: nothing,
  issueCardHtml: nothing,
  fixButtonHtml: nothing,
  isMessage: () => false,
  needsAnswer: () => false,
  lastAgentTurn: none,
  agentNameOf: () => 'Agent',
  threadState: (comment) => (comment.status === 'resolved' ? 'seen' : 'waiting'),
  treeCommentMark: nothing,
  commentsSummary: none,
  unseenCountText: () => '',
  renderThreadCard: nothing,
  threadFolded: () => false,
  promptLinksHtml: nothing,
  renderFileDiff: nothing,
  lineMarkdown: text,
  inlineMarkdown: text,
  highlightLanguage: () => 'plain',
  tokenizeLine: (line, _, state) => ({ toks: [{ t: line, c: '' }], st: state }),
  renderTokens: (tokens) => html`${tokens.map((token) => token.t)}`,
}
