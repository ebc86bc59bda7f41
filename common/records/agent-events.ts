import type { AgentKind } from './agents.ts'

/** What the hook command reports to the engine when an agent's hook fires. */
export interface AgentEvent {
  kind: AgentKind
  /** The agent's own id of the conversation. */
  sessionId: string
  /** The folder it works in now. */
  cwd: string
  /** The folder it was started in, when the agent tells. */
  home?: string
  /** Other folders a Codex conversation worked in lately, latest first. */
  earlier: string[]
  event: 'start' | 'prompt' | 'edit' | 'stop' | 'end'
  /** When the hook stops waiting for the answer, in milliseconds. */
  deadline: number
  /** Why the conversation ended, in the agent's words: "clear" when a new one takes its place. */
  reason?: string
  /** The step is over, but the conversation goes on by itself: helpers that it started are still at work. */
  goesOn?: true
  /** A helper of the conversation did it, which is told nothing: its words end with it. */
  byHelper?: true
  /** It was started for a single message, and has changed no file with this step. */
  isAside?: true
  /** The engine started this run of the agent itself. */
  isOurs?: true
  /** The process that ran the hook: the agent's own, or a shell that it started for that. */
  parent?: number
  /** The comments, by id, that the message is about with which a turn begins: it is one of ours, and may be an old one. */
  about?: string[]
  /** Questions of the agent, by its tool call, that were answered just now where it asked them. */
  answered?: { callId: string; text: string }[]
  /** The path of the stored conversation; null when the agent keeps none, absent when it doesn't say. */
  transcript?: string | null
}

/** The engine's answer to an `AgentEvent`: both members, or neither when there is nothing to tell the agent. */
export interface AgentEventReply {
  /** The text for the agent. */
  prompt?: string
  /** How many comments it holds. */
  count?: number
}

/** How an agent run that the engine started goes on. `session` is the change, `tail` the end of the run's log. */
export type AgentRunEvent =
  | { session: string; state: 'running'; tail: string }
  /** `code` is the exit code, null when there is none; `note` says in a sentence what happened. */
  | { session: string; state: 'done'; tail: string; code: number | null; note?: string }
  | { session: string; state: 'failed'; tail: string; code: number | null; error?: string }
