import { readFileSync, writeFileSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { canBeWoken } from '../../common/agent-kinds.ts'
import { attempt } from '../../common/attempt.ts'
import { engineUrl } from '../../common/engine-api.ts'
import { objectIn, textOrNone } from '../../common/json-values.ts'
import type { AgentEvent, AgentEventReply } from '../../common/records/agent-events.ts'
import type { AgentKind } from '../../common/records/agents.ts'
import { contains } from '../base/files/paths.ts'
import { postToEngine, reachEngine } from '../base/state/engine-client.ts'
import { home } from '../base/state/home.ts'
import { AGENTS } from './kinds/agents.ts'
import type { EventName } from './kinds/contract.ts'
import { commentsIn } from './kinds/lines.ts'
import { answersToHook } from './transcripts/line-forms.ts'

// Agents run this after every tool call and wait for it. So it has to load little, end soon and never fail.

/** Our event for each event name of the agents, in lower case, since the agents' spelling differs. */
const EVENTS = new Map(
  Object.values(AGENTS)
    .flatMap(({ hooks }) => Object.entries(hooks.events))
    .map(([name, event]) => [name.toLowerCase(), event]),
)

const INPUT_MS = 1500
const WAIT_MS = 1500
/** For the end of a turn and for a new message. */
const LONG_WAIT_MS = 4000

/** The start of our messages that can wait in an agent's own queue for a long time. */
const QUEUED = /^Review from Quillo ·/

const MAX_LOG_LINES = 200

/** Reports the hook's input to the engine, and prints the engine's answer for the agent. */
export async function runHook(kind: AgentKind): Promise<void> {
  const input = objectIn(await readInput())
  const event = EVENTS.get(someText(input.hook_event_name)?.toLowerCase() ?? '')
  if (!event) return
  const report = reportOf(kind, event, input)
  const text = AGENTS[kind].hooks.answer(event, report && (await send(report)))
  // The agent may have stopped reading.
  process.stdout.on('error', () => {})
  if (text) process.stdout.write(text)
}

/** Returns undefined if the event needn't be reported. */
export function reportOf(kind: AgentKind, event: EventName, input: Record<string, unknown>): AgentEvent | undefined {
  const sessionId = someText(input.session_id) ?? someText(input.conversation_id)
  if (!sessionId || !isNews(event, input)) return undefined
  const answered = answersToHook(input)
  const place = placeOf(kind, input)
  return {
    kind,
    sessionId,
    ...place,
    event,
    deadline: Date.now() + waitFor(event),
    parent: process.ppid,
    ...(event === 'end' && { reason: someText(input.reason) }),
    ...(event === 'stop' && hasHelpers(input) && { goesOn: true }),
    ...(event === 'prompt' && aboutComments(someText(input.prompt))),
    ...(answered.length > 0 && { answered }),
    ...(isHelper(input) && { byHelper: true }),
    ...(isAside(kind, input) && { isAside: true }),
    ...editIn(kind, input, place.cwd),
    ...(process.env.QUILLMAP_RESUME && { isOurs: true }),
    ...(canBeWoken(kind) && { transcript: input.transcript_path as string | null | undefined }),
  }
}

/**
 * Whether to report an event. The end of the engine's own runs and a start after compaction don't count, because the
 * conversation continues. Of a subagent, only edits count.
 */
function isNews(event: EventName, input: Record<string, unknown>): boolean {
  if (event === 'end' && process.env.QUILLMAP_RESUME) return false
  if (event === 'start' && input.source === 'compact') return false
  return event === 'edit' || !isHelper(input)
}

/** Whether a subagent or a review reports the event. They use the id of the main conversation, but some have a transcript. */
function isHelper({ agent_id: helper, session_id: id, transcript_path: path }: Record<string, unknown>): boolean {
  const transcript = someText(path) ?? ''
  return !!helper || (!!someText(id) && transcript.endsWith('.jsonl') && !transcript.endsWith(`${id}.jsonl`))
}

/** Whether the agent runs for a single prompt that isn't ours. */
function isAside(kind: AgentKind, { transcript_path: path }: Record<string, unknown>): boolean {
  return !process.env.QUILLMAP_RESUME && (AGENTS[kind].hooks.isSingle?.(someText(path) ?? '') ?? false)
}

function editIn(kind: AgentKind, input: Record<string, unknown>, cwd: string): Pick<AgentEvent, 'edited'> {
  const file = AGENTS[kind].hooks.editedFile(input)
  return file === undefined ? {} : { edited: dirname(resolve(cwd, file)) }
}

/**
 * Claude Code lists all running tasks at the end of a turn. Ignore servers: they never end, and nothing waits for them.
 */
function hasHelpers({ background_tasks: tasks }: Record<string, unknown>): boolean {
  return Array.isArray(tasks) && tasks.some((task) => task?.type === 'subagent' && task.status === 'running')
}

async function send(report: AgentEvent): Promise<string | undefined> {
  const engine = await reachEngine()
  if (!engine) return undefined
  try {
    const { status, text } = await postToEngine(
      engine,
      engineUrl('POST /api/agent-event'),
      report,
      waitFor(report.event),
    )
    if (status === 200) return someText((objectIn(text) as AgentEventReply).prompt)
    const hint = status === 403 ? ' (server.json is from another run; restart quillmap up)' : ''
    note(`Quillo on :${engine.port} answered ${status}${hint}`)
  } catch (error) {
    note((error as Error).message)
  }
  return undefined
}

function aboutComments(prompt = ''): Pick<AgentEvent, 'about'> {
  return QUEUED.test(prompt) ? { about: commentsIn(prompt) } : {}
}

function placeOf(kind: AgentKind, input: Record<string, unknown>): Pick<AgentEvent, 'cwd' | 'home' | 'earlier'> {
  const start = someText(input.cwd)
  const [root] = Array.isArray(input.workspace_roots) ? input.workspace_roots : []
  const { workdirs, changedIn } = AGENTS[kind].hooks
  const transcript = someText(input.transcript_path) ?? ''
  const [latest, ...earlier] = workdirs?.(transcript) ?? []
  // The agent's folder may have been deleted.
  const cwd = latest ?? start ?? someText(root) ?? attempt(process.cwd) ?? ''
  const others = (changedIn?.(transcript) ?? []).filter((folder) => !contains(cwd, folder))
  return { cwd, home: start, earlier: [...earlier, ...others] }
}

/** Reads standard input until it ends or the time is up, since an agent may leave it open. */
function readInput(): Promise<string> {
  return new Promise((resolve) => {
    const chunks: Buffer[] = []
    const done = () => {
      clearTimeout(timer)
      process.stdin.destroy()
      resolve(Buffer.concat(chunks).toString())
    }
    const timer = setTimeout(done, INPUT_MS)
    process.stdin.on('data', (chunk: Buffer) => chunks.push(chunk))
    process.stdin.on('end', done).on('error', done)
  })
}

/** Logs a failure to a file, because the agent must not see it. */
function note(message: string): void {
  const file = home('hook.log')
  try {
    const lines = readLog(file).slice(1 - MAX_LOG_LINES)
    writeFileSync(file, [...lines, `${new Date().toISOString()} ${message}`, ''].join('\n'))
  } catch {}
}

function readLog(file: string): string[] {
  try {
    return readFileSync(file, 'utf8').split('\n').filter(Boolean)
  } catch {
    return []
  }
}

const waitFor = (event: EventName) => (event === 'stop' || event === 'prompt' ? LONG_WAIT_MS : WAIT_MS)
/** Returns undefined for an empty text or any other value. */
const someText = (value: unknown) => textOrNone(value) || undefined
