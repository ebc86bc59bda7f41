/** The hook events that Claude Code and Codex have in common. */
type HookName =
  'SessionStart' | 'UserPromptSubmit' | 'PostToolUse' | 'Stop' | 'SubagentStart' | 'SubagentStop' | 'SessionEnd'

export interface HookInput extends Record<string, unknown> {
  session_id: string
  transcript_path: string | null
  cwd: string
  hook_event_name: HookName
}

interface Talk {
  sessionId: string
  cwd: string
  /** The path of the stored conversation. */
  transcript: string
}

const OF_EVENT: Partial<Record<HookName, object>> = {
  SessionStart: { source: 'startup' },
  UserPromptSubmit: { prompt: 'Go on' },
  PostToolUse: { tool_name: 'Bash', tool_input: { command: 'ls' }, tool_response: {}, tool_use_id: 'toolu_1' },
  Stop: { stop_hook_active: false, last_assistant_message: 'Done.' },
  SessionEnd: { reason: 'other' },
}

/** Returns what Claude Code passes to a hook on standard input. */
export function claudeInput(talk: Talk, name: HookName, more: object = {}): HookInput {
  const atEnd = name === 'Stop' && { background_tasks: [], session_crons: [] }
  return inputOf(talk, name, { permission_mode: 'acceptEdits', ...atEnd, ...more })
}

/** Returns what Codex passes to a hook on standard input. */
export function codexInput(talk: Talk, name: HookName, more: object = {}): HookInput {
  return inputOf(talk, name, { model: 'gpt-6.1-sol', permission_mode: 'default', ...more })
}

function inputOf({ sessionId, cwd, transcript }: Talk, name: HookName, more: object): HookInput {
  const talk = { session_id: sessionId, transcript_path: transcript, cwd }
  return { ...talk, hook_event_name: name, ...OF_EVENT[name], ...more }
}

/** Added by subagents of Claude Code. They report the session id and transcript of the main conversation. */
export const BY_SUBAGENT = { agent_id: 'a5dfa5f0ada7ee1c0', agent_type: 'general-purpose' }

/** A background task that is still running when a turn of Claude Code ends. */
export const backgroundTask = (type: 'subagent' | 'shell') => ({
  background_tasks: [{ id: 'a5dfa5f0ada7ee1c0', type, status: 'running', description: 'Look' }],
})
