import type { LocalServer } from '../../common/records/ai.ts'
import type { Comment, CommentTurn } from '../../common/records/comments.ts'
import type { MapNode } from '../../common/records/map.ts'
import type { RiskMark } from '../../common/records/risks.ts'
import type { SetupInfo } from '../../common/records/setup.ts'
import type { StoryFile } from '../../common/records/story.ts'
import type { UpdateState } from '../../common/records/updates.ts'
import { type Html, html } from '../kit/html.ts'
import { type AidsState, aidsState } from './aids-state.ts'
import { type Closable, neverOpen } from './closable.ts'

/** Waits for the person to be signed in. */
export interface AccountGate {
  /** Done when the person was found signed in for the first time. */
  ready: Promise<void>
  /** Asks again, and shows the sign-in sheet when nobody is. */
  check(): void
  /** Whether anybody can sign in at all. */
  isRequired(): boolean
}

/** The popover in which the person writes to the makers. */
export interface Feedback {
  toggle(origin: string): void
  open(origin: string): void
  isOpen(): boolean
  /** Points it out, once in its life. */
  hint(): void
}

/** An agent's answer to a comment, of which there is a walkthrough. */
export interface CommentWalkRef {
  /** The comment's id. */
  id: string
  /** The time of the answer. */
  at: string
}

export type SetupStep = 'welcome' | 'project' | 'agents'
export type SettingsSection = 'general' | 'projects' | 'agents' | 'ai' | 'shortcuts' | 'about'

type AidsStep = 'explain' | 'more' | 'walkMenu' | 'walk'

/** What shell and review call of the reading aids. */
export interface AidsPort {
  state(): Readonly<AidsState>
  /** Sets what is open. Draws nothing. */
  choose(choices: Partial<Pick<AidsState, 'stripMore'>>): void
  /** The room's steps of what Escape closes. */
  closing: Record<AidsStep, Closable>

  // Start, setup and settings
  /** Only on a live page, like `createFeedback`. */
  createAccountGate(el: HTMLElement): AccountGate | null
  createFeedback(options: { signIn(): void }): Feedback | null
  /** Rejects when the made-up data can't be shown. */
  renderFixtures(): Promise<void>
  openSetup(step?: SetupStep): void
  /** Some sheet of the setup is open. */
  setupOpen(): boolean
  openWorkPicker(repoPath: string, name: string, firstRun: boolean, toOlder?: boolean): void
  /** The list of changes is another: brings the open work picker up to date. */
  refreshPickRows(): void
  openSettings(section?: SettingsSection): void
  /** Tells the open settings how the app's updater stands. */
  showUpdateState(state: UpdateState): void
  /** Null when the engine doesn't answer. */
  loadSetupInfo(): Promise<SetupInfo | null>
  openAiSheet(tab?: string): void
  useHostedAi(): void
  /** Gives false when that could not be saved, which the person was told then. */
  setAiOn(on: boolean): Promise<boolean>
  /** Turns AI texts on, and says so. */
  turnAiOn(): void
  lookForLocalServers(address?: string): Promise<LocalServer[]>
  fetchShares(): Promise<void>

  // Strip and explanations
  toggleStripFold(): void
  /** The strip has more to say than it shows. */
  hasMore(): boolean
  /** What the strip can explain: a file, null for the whole change, undefined for nothing. */
  explainTarget(): string | null | undefined
  openExplain(ask?: boolean): void
  askAboutChecks(file: string | null, indices: number[], editFirst?: boolean): void
  loadStory(change: string, retry?: boolean, force?: boolean): Promise<void>
  /** What the story says of a file of the open change. */
  storyFile(path: string): StoryFile | undefined
  loadImpacts(): Promise<void>
  /** The Code tab of an unchanged file. */
  renderImpactDetail(node: MapNode): Html
  /** Says something to people who use a screen reader. */
  announce(text: string): void
  /** Shows for a few seconds what the new analysis brought. */
  showLanded(text: string): void
  /** The atlas on the page is another project's. */
  forgetAtlasPrefetch(): void

  // Risks
  loadRisks(change: string, options?: { go?: boolean; force?: boolean }): Promise<void>
  /** Risks that are there already are no news. */
  seedMustRisks(): void
  markRisk(key: string, mark: RiskMark | null, options?: { undoable?: boolean }): void
  toggleStepChecks(): void
  markNextStepRisk(): void
  renderMustRisks(): Html
  renderWorthChecking(): Html
  renderNotAProblem(): Html
  /** By the new line that each stands above; 0 is above the hunk. */
  riskCardsForFile(path: string, hunk: number, hunks: number, lines: readonly number[]): ReadonlyMap<number, Html>

  // Walkthrough
  openWalkthrough(walk?: CommentWalkRef, options?: { start?: boolean; part?: number }): void
  leaveWalkthrough(): void
  /** Reads the open one again if nobody could write it before. Call it once somebody can. */
  resumeWalkthrough(): void
  goToStep(step: number, scroll?: boolean): void
  stepToOtherFile(direction: 1 | -1): void
  commentOnStep(): void
  /** Hands a text, or the place of the current step, to the box in which the person writes to the agent. */
  askAgentAboutStep(text?: string): void
  /** The change has walkthroughs of answers to comments. */
  hasCommentWalks(): boolean
  /** Opens or closes the menu that leads to them. */
  toggleWalkSwitch(): void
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
  switchMainView(view: 'map' | 'browser'): void
  /** A tab of the change's agents changed a moment ago. */
  agentBrowsing(): boolean
  refreshBrowser(): void
  /** Placing notes on a page: meanwhile the pane shows their tray. */
  annotator: { on(): boolean; trayTitle(): string; count(): number; trayHtml(): Html }
}

const none = () => undefined
const nothing = () => html``
const later = async () => {}

export const aidsDefaults: AidsPort = {
  state: () => aidsState,
  choose: (choices) => void Object.assign(aidsState, choices),
  closing: neverOpen('explain', 'more', 'walkMenu', 'walk'),
  createAccountGate: () => null,
  createFeedback: () => null,
  renderFixtures: later,
  openSetup() {},
  setupOpen: () => false,
  openWorkPicker() {},
  refreshPickRows() {},
  openSettings() {},
  showUpdateState() {},
  loadSetupInfo: async () => null,
  openAiSheet() {},
  useHostedAi() {},
  setAiOn: async () => false,
  turnAiOn() {},
  lookForLocalServers: async () => [],
  fetchShares: later,
  toggleStripFold() {},
  hasMore: () => false,
  explainTarget: none,
  openExplain() {},
  askAboutChecks() {},
  loadStory: later,
  storyFile: none,
  loadImpacts: later,
  renderImpactDetail: nothing,
  announce() {},
  showLanded() {},
  forgetAtlasPrefetch() {},
  loadRisks: later,
  seedMustRisks() {},
  markRisk() {},
  toggleStepChecks() {},
  markNextStepRisk() {},
  renderMustRisks: nothing,
  renderWorthChecking: nothing,
  renderNotAProblem: nothing,
  riskCardsForFile: () => new Map(),
  openWalkthrough() {},
  leaveWalkthrough() {},
  resumeWalkthrough() {},
  goToStep() {},
  stepToOtherFile() {},
  commentOnStep() {},
  askAgentAboutStep() {},
  hasCommentWalks: () => false,
  toggleWalkSwitch() {},
  renderWalkTile: nothing,
  walkthroughTabTitle: () => html`Walkthrough`,
  renderWalkHeader: nothing,
  renderWalkHero: nothing,
  renderCommentWalkStep: nothing,
  stepMarkHtml: nothing,
  userStepMarkHtml: nothing,
  commentWalkLinkHtml: nothing,
  fitRoutes() {},
  switchMainView() {},
  agentBrowsing: () => false,
  refreshBrowser() {},
  annotator: { on: () => false, trayTitle: () => '', count: () => 0, trayHtml: nothing },
}
