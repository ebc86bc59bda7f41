import { objectIn } from '../../../common/json-values.ts'
import type { AgentSession } from '../../../common/records/agents.ts'
import type { TurnState } from '../kinds/contract.ts'
import { timeOf } from '../kinds/lines.ts'
import { modeIn, turnIn } from './line-forms.ts'
import { latestLines } from './transcript-lines.ts'
import { transcriptOf } from './transcripts.ts'

/** The state of a conversation's latest turn. `at` is the time of the line that shows it. */
export interface Turn {
  state: TurnState
  at: string
}

const LAST_BYTES = 256 * 1024
/** An agent reads many files before it writes a plan. */
const MODE_BYTES = 16 * 2 ** 20
/** Other lines needn't be parsed to find the mode. */
const MAY_SET_MODE = /"permissionMode"|User has approved/

/** Returns the latest turn, or undefined if the conversation isn't stored or its end shows none. */
export function turnOf(agent: AgentSession): Turn | undefined {
  const file = transcriptOf(agent)
  return file ? latestTurn(file) : undefined
}

/**
 * Whether the conversation is in plan mode: the agent must not change anything until the user has accepted its plan.
 */
export function isPlanning(agent: AgentSession): boolean {
  const file = transcriptOf(agent)
  for (const text of file ? latestLines(file, MODE_BYTES) : []) {
    const line = MAY_SET_MODE.test(text) && objectIn(text)
    const mode = line && modeIn(line)
    if (mode) return mode === 'plan'
  }
  return false
}

export function latestTurn(file: string): Turn | undefined {
  for (const text of latestLines(file, LAST_BYTES)) {
    const line = objectIn(text)
    const state = line && turnIn(line)
    if (state) return { state, at: timeOf(line) ?? '' }
  }
  return undefined
}
