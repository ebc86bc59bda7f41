import { basename } from 'node:path'
import { objectIn } from '../../../common/json-values.ts'
import type { AgentSession } from '../../../common/records/agents.ts'
import { runProgram } from '../../base/programs/programs.ts'
import { wakeable } from '../kinds/agents.ts'
import { timeOf } from '../kinds/lines.ts'
import { callIn, lineFilter, turnIn } from './line-forms.ts'
import { openPrograms } from './open-programs.ts'
import { latestLines } from './transcript-lines.ts'
import { transcriptOf } from './transcripts.ts'

const LAST_BYTES = 256 * 1024
/** A call that doesn't wait for the user starts its command, or ends, within this time. */
const START_MS = 3000
const LIST_MS = 3000

const mayMatter = lineFilter(['turn'], /"call_id"/)

/** Whether a working agent waits for the user in its own terminal, for example for a permission. */
export async function asksUser(agent: AgentSession): Promise<boolean> {
  const open = openPrograms(agent)
  if (open.length > 0) return open.some(({ asks }) => asks)
  const file = transcriptOf(agent)
  const since = file ? pendingSince(latestLines(file, LAST_BYTES)) : undefined
  if (since === undefined || Date.now() - since < START_MS) return false
  // The transcript doesn't tell whether the user has allowed the command.
  const listing = await listProcesses('-axo', 'pid=,ppid=,etime=,comm=')
  const commands = commandsIn(listing, wakeable(agent).program, (Date.now() - since) / 1000)
  return commands !== undefined && (commands.length === 0 || areOfOthers(agent, commands))
}

/** Whether the commands, given by their process ids, belong to other conversations of the same program. */
async function areOfOthers(agent: AgentSession, commands: readonly string[]): Promise<boolean> {
  const withEnvironment = process.platform === 'linux' ? 'eww' : '-Eww'
  const listing = await listProcesses(withEnvironment, '-o', 'command=', '-p', commands.join())
  const ids = [...listing.matchAll(/\b(\w+)=(\S+)/g)].filter(([, name]) => name === wakeable(agent).sessionVariable)
  // The system may hide the environment.
  return ids.length === commands.length && ids.every(([, , id]) => id !== agent.sessionId)
}

async function listProcesses(...args: string[]): Promise<string> {
  const { ok, stdout } = await runProgram('ps', args, { timeoutMs: LIST_MS })
  return ok ? stdout : ''
}

/**
 * Returns the time of the latest call that may wait for the user and hasn't ended, in milliseconds. `lines` are those of
 * the transcript, latest first.
 */
export function pendingSince(lines: Iterable<string>): number | undefined {
  const ended = new Set<unknown>()
  for (const text of lines) {
    const line = mayMatter(text) && objectIn(text)
    if (!line) continue
    if (turnIn(line)) return undefined
    const call = callIn(line)
    if (call?.hasEnded) ended.add(call.callId)
    else if (call && !ended.has(call.callId)) return Date.parse(timeOf(line) ?? '') || undefined
  }
  return undefined
}

/**
 * Returns the process ids of the running commands that a program has started in the last `seconds`, or undefined if it
 * doesn't run. `listing` is the output of `ps`.
 */
export function commandsIn(listing: string, program: string, seconds: number): string[] | undefined {
  const processes = [...listing.matchAll(/^\s*(\d+)\s+(\d+)\s+([\d:-]+)\s+(.*?)\s*$/gm)].map(
    ([, pid = '', parent = '', age = '', command = '']) => ({
      pid,
      parent,
      age,
      isOwn: basename(command).startsWith(program),
    }),
  )
  const own = new Set(processes.filter(({ isOwn }) => isOwn).map(({ pid }) => pid))
  // The program also starts helpers, which have its name.
  const isCommand = ({ parent, isOwn, age }: (typeof processes)[number]) =>
    !isOwn && own.has(parent) && secondsOf(age) <= seconds + 1
  return own.size > 0 ? processes.filter(isCommand).map(({ pid }) => pid) : undefined
}

/** Parses "[[days-]hours:]minutes:seconds". */
function secondsOf(age: string): number {
  const [seconds = 0, minutes = 0, hours = 0, days = 0] = age.split(/[:-]/).reverse().map(Number)
  return ((days * 24 + hours) * 60 + minutes) * 60 + seconds
}
