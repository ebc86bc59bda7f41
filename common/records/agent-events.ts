import type { AgentKind } from './agents.ts'

/** The hook command's message to the engine when an agent's hook fires. */
export interface AgentEvent {
  kind: AgentKind
  sessionId: string
  /** The folder it currently works in. */
  cwd: string
  /** The folder it was started in, if the agent reports it. */
  home?: string
  /** Other folders that a Codex conversation has recently worked in, latest first. */
  earlier: string[]
  event: 'start' | 'prompt' | 'edit' | 'stop' | 'end'
  /** When the hook stops waiting for a reply, in milliseconds. */
  deadline: number
  /** Why the conversation ended, as reported by the agent: "clear" if a new one replaces it. */
  reason?: string
  /** The step has ended, but its subagents are still working and the conversation continues after them. */
  goesOn?: true
  /** Reported by a subagent. Don't send it comments: its answers would be lost when it ends. */
  byHelper?: true
  /** The agent runs for a single prompt, for example for a script that needs a commit message. */
  isAside?: true
  /** The folder in which the agent has just changed a file. */
  edited?: string
  /** The engine started this run. */
  isOurs?: true
  /** The process that ran the hook: the agent itself, or a shell that it started. */
  parent?: number
  /** Ids of the comments in the prompt, if the prompt came from Quillo. It may have been queued for a while. */
  about?: string[]
  /** Questions that the user has just answered in the agent's own interface, with the ids of their tool calls. */
  answered?: { callId: string; text: string }[]
  /** The path of the transcript; null if the agent doesn't keep one, absent if unknown. */
  transcript?: string | null
}

/** The engine's reply to an `AgentEvent`. Empty if there is nothing to tell the agent. */
export interface AgentEventReply {
  prompt?: string
  /** The number of comments in `prompt`. */
  count?: number
}

/** The progress of a run that the engine started. `session` is the change id, `tail` the end of the run's log. */
export type AgentRunEvent =
  | { session: string; state: 'running'; tail: string }
  /** `code` is the exit code, or null if there is none; `note` describes the result in a sentence. */
  | { session: string; state: 'done'; tail: string; code: number | null; note?: string }
  | { session: string; state: 'failed'; tail: string; code: number | null; error?: string }
