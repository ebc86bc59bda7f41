import type { AgentSession } from '../../common/records/agents.ts'
import type { Comment } from '../../common/records/comments.ts'
import type { DiffHunk, DiffLine } from '../../common/records/diff.ts'
import { HIDDEN, HIDDEN_FILE, hideInPlace, isSecretFile, lineMask } from '../base/secrets.ts'

/** Replaces the changes of a file that may contain secrets. */
const NOTHING_SHOWN: DiffHunk = {
  header: '@@ -1 +1 @@',
  oldStart: 1,
  newStart: 1,
  lines: [{ t: ' ', text: HIDDEN_FILE, oldNo: 1, newNo: 1 }],
}

/** Removes all secrets from the data of a saved page, since the user may pass it on. */
export function withoutSecrets<T>(data: T): T {
  return clean(data) as T
}

function clean(value: unknown): unknown {
  if (typeof value === 'string') return hideInPlace(value)
  if (Array.isArray(value)) return isLines(value) ? cleanLines(value) : value.map(clean)
  if (typeof value !== 'object' || value === null) return value
  const { path, oldPath, file } = value as Record<string, unknown>
  const isSecret = [path, oldPath, file].some((name) => typeof name === 'string' && isSecretFile(name))
  return Object.fromEntries(
    Object.entries(value).map(([key, part]) => {
      if (isSecret && key === 'hunks') return [key, (part as DiffHunk[]).length > 0 ? [NOTHING_SHOWN] : []]
      return [key, isSecret && key === 'code' && part ? HIDDEN : clean(part)]
    }),
  )
}

const isLines = (list: unknown[]): list is DiffLine[] => {
  const [first] = list
  return typeof first === 'object' && first !== null && 't' in first && 'text' in first
}

function cleanLines(lines: readonly DiffLine[]): DiffLine[] {
  const mask = lineMask()
  return lines.map((line) => ({ ...line, text: mask(line.text) }))
}

/** Removes references to conversations and local files, which others can't use. */
export function savedComment({ baseline: _, to: _to, delivered, source, turns, ...comment }: Comment): Comment {
  return {
    ...comment,
    ...(delivered && { delivered: { ...delivered, to: '' } }),
    ...(source && { source: savedSource(source) }),
    ...(turns && { turns: turns.map(({ span: _span, ...turn }) => turn) }),
  }
}

function savedSource(source: NonNullable<Comment['source']>): Comment['source'] {
  const { shot: _, callId: _callId, ...rest } = { shot: '', callId: '', ...source }
  return rest as Comment['source']
}

/** Removes the id that could be used to resume the conversation. `at` makes the key unique. */
export function savedAgent({ kind, name, state, lastSeen }: AgentSession, at: number): AgentSession {
  return { key: `${kind}:${at}`, kind, name, sessionId: '', state, lastSeen }
}
