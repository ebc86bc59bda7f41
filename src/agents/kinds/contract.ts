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

/** Everything that is specific to one kind of agent, except for the name and abilities in `common/agent-kinds.ts`. */
export interface AgentAdapter {
  /** The agent's command. Also used to detect whether it is installed. */
  program: string
  /** The agent's app on macOS. */
  app: string
  hooks: Hooks
  browser: BrowserSettings
}

interface Hooks {
  /** Returns the path of the settings file for hooks. */
  file(): string
  /** The agent's own events, each with our name for it. */
  events: Readonly<Record<string, EventName>>
  /** Returns the entry for an event. `command` is what the agent has to run. */
  entry(command: string, event: EventName): object
  /** Other members that the file needs. */
  extra?: Record<string, unknown>
  /** Returns what the hook prints, or '' for nothing. `prompt` is the text for the agent, if there is any. */
  answer(event: EventName, prompt?: string): string
  /** Returns the path of the file that a tool has changed, relative to the working folder or absolute. */
  editedFile(input: Line): string | undefined
  /** Whether the agent runs for a single message, as for a script that needs a text. */
  isSingle?(transcript: string): boolean
  /** Returns the latest working folders, latest first. Only for an agent that doesn't report them. */
  workdirs?(transcript: string): string[]
  /**
   * Returns the folders of recently changed files, latest first. Only for an agent that can edit files outside its
   * working folder.
   */
  changedIn?(transcript: string): string[]
}

interface BrowserSettings {
  /** Returns the path of the settings file for tools. */
  file(): string
  /** The format of the file, or "by command" if the agent's own command changes it. */
  written: 'json' | 'toml' | 'by command'
}

/** An agent that the engine can resume in the background. */
export interface WakeableAgentAdapter extends AgentAdapter {
  /**
   * Returns the arguments that resume a conversation in the background. The agent may write to `worktree`, even if it
   * has moved to another one. With `isPlanning`, it stays in plan mode.
   */
  resume(target: AgentSession, prompt: string, worktree: string, isPlanning?: boolean): string[]
  /** Returns the arguments that start a conversation. */
  start(prompt: string): string[]
  /** The environment variable in which the agent's commands find the id of the conversation. */
  sessionVariable?: string
  /** Whether the agent's own terminal shows background runs, too. */
  showsRuns?: true
  /**
   * Matches the program's error if the Codex app has the conversation open. The message can then be sent to the app.
   */
  heldByApp?: RegExp
  conversations: Conversations
  /**
   * The folder in which each open program of the agent has a status file named after its process id, and a parser for
   * it.
   */
  programs?: { folder(): string; read(said: JsonObject): OpenProgram | undefined }
}

/** The status that an open program of an agent reports. */
export interface OpenProgram {
  sessionId: string
  /** Whether the program runs for a single prompt, like the engine's own runs. */
  isSingle: boolean
  /** Whether the program waits for the next message: no turn, question or subagent is pending. */
  isIdle: boolean
  /** Whether the program waits for the user to answer it, for example to allow a command. */
  asks: boolean
  /** When this status began, in milliseconds. */
  at: number
}

/** Where conversations are stored. Each has a file of JSON lines. */
interface Conversations {
  folder(): string
  /** The number of folder levels. */
  depth: number
  /** The text before the id in the path of a file. */
  before: string
  /** Returns the folders with conversations that may have worked in a worktree during the last `days`. */
  recent(worktree: string, days: number): string[]
  /** Whether conversations in `recent` belong to the worktree even if they name no folder. */
  byWorktree?: true
  lines: TranscriptFormat
}

/**
 * The format of an agent's transcripts. The functions also get lines of other agents, in which they must find nothing.
 */
export interface TranscriptFormat {
  /** Patterns for lines with a turn, a remark or a question. Other lines needn't be parsed. */
  marks: Readonly<Record<'turn' | 'remark' | 'question', RegExp>>
  /** Whether a line may contain a message typed by the user. Only needed if no pattern matches these lines. */
  isTyped?(text: string): boolean
  /** Returns the message of a user, agent or hook. Undefined for any other line. */
  message(line: Line): Message | undefined
  /** Returns the state of the turn, or undefined if the line doesn't contain it. */
  turn(line: Line): TurnState | undefined
  opensTurn(line: Line): boolean
  /**
   * Returns the permission mode from this line on, or '' if the line doesn't contain it. In mode "plan", the agent must
   * not change anything.
   */
  mode?(line: Line): string
  /**
   * Returns a tool call that may wait for the user, or the end of any call. Only for an agent that doesn't report
   * that it waits for the user.
   */
  call?(line: Line): ToolCall | undefined
  /** Returns the message typed by the user, or ''. */
  typed(line: Line): string
  /**
   * `asked` returns questions from the agent's own question tool, `answered` the answers given in its terminal or app.
   */
  asked(line: Line): AskedQuestions[]
  answered(line: Line): Answer[]
  /** Returns the answers in the input of a hook. */
  answeredInHook(input: Line): Answer[]
}

export interface Message {
  role: unknown
  /** One text for each part. Empty if the line has only images or tool results. */
  texts: string[]
  /** Whether the agent continues to work after this message. Otherwise the message is its answer. */
  isRemark?: boolean
}

/** A turn is "stopped" by the user, and has "failed" if the agent's service did. */
export type TurnState = 'under way' | 'over' | 'stopped' | 'failed'

export interface ToolCall {
  callId: unknown
  hasEnded: boolean
}

export interface AskedQuestions {
  callId: unknown
  questions: Question[]
}

/** An empty text means that the question was closed without an answer. */
export interface Answer {
  callId: string
  text: string
}
