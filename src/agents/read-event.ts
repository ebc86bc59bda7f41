import { isAbsolute } from 'node:path'
import { isAgentKind } from '../../common/agent-kinds.ts'
import { asObject, type Unchecked } from '../../common/json-values.ts'
import type { AgentEvent } from '../../common/records/agent-events.ts'

const EVENTS: readonly unknown[] = ['start', 'prompt', 'edit', 'stop', 'end'] satisfies AgentEvent['event'][]
/** Programs would treat an id that starts with "-" as an option. */
const SESSION_ID = /^(?!-)[\w.:-]{1,128}$/
const MAX_EARLIER = 6

/** Validates the body of a request. Returns undefined if it isn't an agent's event. */
export function readEvent(body: Unchecked<AgentEvent>): AgentEvent | undefined {
  const { kind, sessionId, cwd, home, earlier, event, deadline, reason, parent, about, answered, transcript } = body
  if (!isAgentKind(kind) || !EVENTS.includes(event)) return undefined
  if (typeof sessionId !== 'string' || !SESSION_ID.test(sessionId) || !isFolder(cwd)) return undefined
  return {
    kind,
    sessionId,
    cwd,
    ...(isFolder(home) && { home }),
    earlier: Array.isArray(earlier) ? earlier.filter(isFolder).slice(0, MAX_EARLIER) : [],
    event: event as AgentEvent['event'],
    deadline: typeof deadline === 'number' ? deadline : Number.POSITIVE_INFINITY,
    ...(typeof reason === 'string' && { reason }),
    ...(body.goesOn === true && { goesOn: true }),
    ...(body.byHelper === true && { byHelper: true }),
    ...(body.isAside === true && { isAside: true }),
    ...(isFolder(body.edited) && { edited: body.edited }),
    ...(body.isOurs === true && { isOurs: true }),
    ...(Number.isInteger(parent) && Number(parent) > 0 && { parent: Number(parent) }),
    ...(Array.isArray(about) && { about: about.filter((id) => typeof id === 'string') }),
    ...(Array.isArray(answered) && { answered: answered.filter(isAnswer) }),
    ...((typeof transcript === 'string' || transcript === null) && { transcript }),
  }
}

const isAnswer = (value: unknown): value is NonNullable<AgentEvent['answered']>[number] => {
  const { callId, text } = asObject(value)
  return typeof callId === 'string' && typeof text === 'string'
}

const isFolder = (value: unknown): value is string => typeof value === 'string' && isAbsolute(value)
