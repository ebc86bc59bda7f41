import { join } from 'node:path'
import { asNumber, asText } from '../../../common/json-values.ts'
import { namesIn } from '../../base/files/folders.ts'
import { isRunning } from '../../base/programs/processes.ts'
import { readJson } from '../../base/state/json-file.ts'
import { claudeHome } from '../connect/claude-home.ts'

/** What a Claude Code program says of itself while it is open. */
export interface ClaudeProgram {
  sessionId: string
  /** It waits for the next message: no turn, question or subagent of its conversation is under way. */
  isIdle: boolean
  /** Since when, in milliseconds. */
  at: number
}

/** A "shell" is one that it left running, such as a server: nobody waits for that. */
const IS_IDLE = new Map([
  ['idle', true],
  ['shell', true],
  ['busy', false],
  ['waiting', false],
])

/** The Claude Code programs that run now: each keeps a file for others to read. None for older versions, which don't. */
export function claudePrograms(): ClaudeProgram[] {
  const folder = join(claudeHome(), 'sessions')
  return namesIn(folder).flatMap((name) => {
    const pid = Number(/^(\d+)\.json$/.exec(name)?.[1])
    if (!pid || !isRunning(pid)) return []
    const said = readJson<Record<string, unknown>>(join(folder, name), {})
    const [sessionId, isIdle, at] = [
      asText(said.sessionId),
      IS_IDLE.get(asText(said.status)),
      asNumber(said.statusUpdatedAt),
    ]
    return sessionId && isIdle !== undefined && at ? { sessionId, isIdle, at } : []
  })
}
