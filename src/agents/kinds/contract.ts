import type { JsonObject } from '../../../common/json-values.ts'
import type { AgentEvent } from '../../../common/records/agent-events.ts'
import type { AgentSession } from '../../../common/records/agents.ts'
import type { Question } from '../../../common/records/comments.ts'
import type { Line } from './lines.ts'

export type EventName = AgentEvent['event']

export interface CommandLine {
  program: string
  args: string[]
}

/** What only one agent has. Its name and abilities stand in `common/agent-kinds.ts`. */
export interface AgentAdapter {
  /** Its command, by which it is found, too. */
  program: string
  /** Its app on macOS. */
  app: string
  hooks: Hooks
  browser: BrowserSettings
}

interface Hooks {
  /** The settings file that lists them, in the agent's folder. */
  file: string
  /** The agent's own events that we listen to, each with what it is to us. */
  events: Readonly<Record<string, EventName>>
  /** What the file lists for one of them; `command` is what the agent is to run then. */
  entry(command: string, event: EventName): object
  /** What the file must hold besides. */
  extra?: Record<string, unknown>
  /** What a hook prints, with what the agent is to be told, if anything; '' for nothing. */
  answer(event: EventName, prompt?: string): string
  /** Whether the conversation was started for a single message, as scripts do to have a text written. */
  isSingle?(transcript: string): boolean
  /** The folders that a conversation worked in lately, latest first, for an agent that doesn't report them. */
  workdirs?(transcript: string): string[]
  /** The folders of the files that it changed lately, latest first, for one that can do so without going there. */
  changedIn?(transcript: string): string[]
}

/** How an agent is given the browser tool. */
interface BrowserSettings {
  /** What lists its tools, in the person's home. */
  file: string
  /** The file's language, or the agent's own command where that is what changes it. */
  written: 'json' | 'toml' | 'by command'
}

/** One that the engine can wake. */
export interface WakeableAgentAdapter extends AgentAdapter {
  /**
   * The arguments that go on with a conversation in the background. One that works elsewhere now may write to this worktree too.
   * One that `isPlanning` goes on planning: its person hasn't let it change anything yet.
   */
  resume(target: AgentSession, prompt: string, worktree: string, isPlanning?: boolean): string[]
  /** The arguments that begin a conversation. */
  start(prompt: string): string[]
  /** Its own terminal shows what it does in the background, too. */
  showsRuns?: true
  /** What its program says when the Codex app has the conversation open, which can go on with it then. */
  heldByApp?: RegExp
  conversations: Conversations
  /** The folder in which each of its open programs keeps a file on itself, named by its process id, and what that says. */
  programs?: { folder(): string; read(said: JsonObject): OpenProgram | undefined }
}

/** What an agent's program says of itself while it is open. */
export interface OpenProgram {
  sessionId: string
  /** It waits for the next message: no turn, question or subagent of its conversation is under way. */
  isIdle: boolean
  /** Since when, in milliseconds. */
  at: number
}

/** Where conversations are stored: a file for each, of JSON lines. */
interface Conversations {
  folder(): string
  /** How many folders deep. */
  depth: number
  /** What stands before the id in a file's path. */
  before: string
  /** The folders with those that may have worked in a worktree during the last `days`. */
  recent(worktree: string, days: number): string[]
  /** Those in `recent` belong to the worktree even when they name no folder. */
  byWorktree?: true
  lines: TranscriptFormat
}

/** How an agent writes a conversation down. It is asked about other agents' lines, too, and finds nothing in them. */
export interface TranscriptFormat {
  /** What stands in the lines that tell of a turn, of a remark or of a question: few are worth parsing. */
  marks: Readonly<Record<'turn' | 'remark' | 'question', RegExp>>
  /** Whether a line may be the person's own words, where no mark tells. */
  isTyped?(text: string): boolean
  /** What people, agents and hooks said; undefined in a line that tells of something else. */
  message(line: Line): Message | undefined
  /** How it stands with the turn; undefined when the line doesn't tell. */
  turn(line: Line): TurnState | undefined
  /** Whether a turn begins with the line. */
  opensTurn(line: Line): boolean
  /** What the person lets the conversation do from this line on: "plan" when it is to change nothing. '' when the line doesn't tell. */
  mode?(line: Line): string
  /** What the person typed; '' when it is something else. */
  typed(line: Line): string
  /** What the agent asked with its own question tool, and the answers that it got where it asked. */
  asked(line: Line): AskedQuestions[]
  answered(line: Line): Answer[]
  /** The answers that a hook tells of, in what it was given. */
  answeredInHook(input: Line): Answer[]
}

/** What was said in one line. */
export interface Message {
  role: unknown
  /** A text for each part; none when the line holds only pictures or what tools gave. */
  texts: string[]
  /** The agent goes on working after it. Its other messages are answers. */
  isRemark?: boolean
}

/** Its person cuts a turn short, or its service fails. */
export type TurnState = 'under way' | 'over' | 'stopped' | 'failed'

export interface AskedQuestions {
  callId: unknown
  questions: Question[]
}

/** An empty text: closed without an answer. */
export interface Answer {
  callId: string
  text: string
}
