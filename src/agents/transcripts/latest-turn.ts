import type { AgentSession } from '../../../common/records/agents.ts'
import { latestLines } from './transcript-lines.ts'
import { type Line, messageIn, object, parse, timeOf } from './transcript-messages.ts'
import { transcriptOf } from './transcripts.ts'

/** How it stands with a conversation's latest turn, and when that was said. Its person cuts it short, or its service fails. */
export interface Turn {
  state: 'under way' | 'over' | 'stopped' | 'failed'
  at: string
}

const LAST_BYTES = 256 * 1024

const CODEX: Record<string, Turn['state']> = {
  task_complete: 'over',
  turn_complete: 'over',
  turn_aborted: 'stopped',
  task_started: 'under way',
  turn_started: 'under way',
  user_message: 'under way',
}

// Of Claude Code: the reasons why its model said no more, the note of a turn that was cut short, and what the person had the
// program itself do, which it may at any time.
const ENDS: readonly unknown[] = ['end_turn', 'stop_sequence', 'max_tokens', 'refusal']
const STOPPED = /^\s*\[Request interrupted by user/
const COMMAND = /^\s*<(command-|local-command-|bash-)/

/** A conversation's latest turn; undefined when nothing of it is stored, or its end tells of none. */
export function turnOf(agent: AgentSession): Turn | undefined {
  const file = transcriptOf(agent)
  return file ? latestTurn(file) : undefined
}

/** The latest turn in a transcript. */
export function latestTurn(file: string): Turn | undefined {
  for (const text of latestLines(file, LAST_BYTES)) {
    const line = parse(text)
    const state = line && stateIn(line)
    if (state) return { state, at: timeOf(line) ?? '' }
  }
  return undefined
}

/** How a line says that it stands with the turn; undefined when it doesn't tell. */
export function stateIn(line: Line): Turn['state'] | undefined {
  if (line.type === 'event_msg') return CODEX[String(object(line.payload).type)]
  // Its subagents wake it when they are done.
  if (line.subtype === 'turn_duration') return line.pendingBackgroundAgentCount ? 'under way' : 'over'
  if (line.isApiErrorMessage) return 'failed'
  if (line.type === 'assistant') return ENDS.includes(object(line.message).stop_reason) ? 'over' : 'under way'
  if (line.type !== 'user' || line.isCompactSummary) return undefined
  const said = messageIn(line)?.texts.join('') ?? ''
  if (COMMAND.test(said)) return undefined
  return STOPPED.test(said) ? 'stopped' : 'under way'
}
