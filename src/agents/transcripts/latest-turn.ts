import type { AgentSession } from '../../../common/records/agents.ts'
import type { TurnState } from '../kinds/contract.ts'
import { parse, timeOf } from '../kinds/lines.ts'
import { modeIn, turnIn } from './line-forms.ts'
import { latestLines } from './transcript-lines.ts'
import { transcriptOf } from './transcripts.ts'

/** How it stands with a conversation's latest turn, and when that was said. */
export interface Turn {
  state: TurnState
  at: string
}

const LAST_BYTES = 256 * 1024

/** A conversation's latest turn; undefined when nothing of it is stored, or its end tells of none. */
export function turnOf(agent: AgentSession): Turn | undefined {
  const file = transcriptOf(agent)
  return file ? latestTurn(file) : undefined
}

/** Whether a conversation is to change nothing before its person has agreed to a plan. */
export function isPlanning(agent: AgentSession): boolean {
  const file = transcriptOf(agent)
  for (const text of file ? latestLines(file, LAST_BYTES) : []) {
    const line = parse(text)
    const mode = line && modeIn(line)
    if (mode) return mode === 'plan'
  }
  return false
}

/** The latest turn in a transcript. */
export function latestTurn(file: string): Turn | undefined {
  for (const text of latestLines(file, LAST_BYTES)) {
    const line = parse(text)
    const state = line && turnIn(line)
    if (state) return { state, at: timeOf(line) ?? '' }
  }
  return undefined
}
