import { setImmediate as turn } from 'node:timers/promises'
import { isAgentKind } from '../../common/agent-kinds.ts'
import { FILE_STATUSES } from '../../common/file-statuses.ts'
import { asList, asObject, trimmed } from '../../common/json-values.ts'
import type { AgentKind } from '../../common/records/agents.ts'
import type { DiffFile, DiffLine } from '../../common/records/diff.ts'
import { hideSecrets, isSecretFile, lineMask } from '../base/secrets.ts'

/** A shared walkthrough. The pages that open links read this format. */
export interface SharedWalk {
  v: 1
  title: string
  intro?: string
  outro?: string
  agent?: AgentKind
  /** When it was written (ISO 8601). */
  at: string
  /** The number of files in the steps, and of their changed lines, including those that were cut. */
  files: number
  added: number
  removed: number
  steps: SharedStep[]
}

export interface SharedStep {
  file: string
  status?: DiffFile['status']
  text: string
  hunks: SharedHunk[]
  /** The number of lines that were cut. */
  cut?: number
}

interface SharedHunk {
  oldStart: number
  newStart: number
  lines: SharedLine[]
}

type SharedLine = [type: DiffLine['t'], text: string]

const MOST_STEPS = 300
const MOST_HUNKS = 200
const MOST_LINES = 800
const LONGEST_LINE = 2000
const LONGEST_PATH = 500

const STATUSES: readonly unknown[] = Object.keys(FILE_STATUSES)

/**
 * Returns the part of a walkthrough that may be shared, and the number of files left out because they may contain
 * secrets. Null if nothing remains. Lets other requests run between the steps.
 */
export async function cleanShare(payload: unknown): Promise<{ walk: SharedWalk; hidden: number } | null> {
  const { title: givenTitle, steps: givenSteps, intro, outro, agent, at } = asObject(payload)
  const title = words(givenTitle, 300)
  if (!title || !Array.isArray(givenSteps)) return null

  const steps: SharedStep[] = []
  const hidden = new Set<string>()
  const lines = { '+': 0, '-': 0, ' ': 0 }
  for (const given of givenSteps.slice(0, MOST_STEPS)) {
    await turn()
    const { file, status, text, hunks } = asObject(given)
    if (!isPath(file) || !Array.isArray(hunks)) continue
    if (isSecretFile(file)) {
      hidden.add(file)
      continue
    }
    const shown = cleanHunks(hunks.slice(0, MOST_HUNKS), lines)
    if (shown.hunks.length === 0) continue
    steps.push({
      file,
      ...(STATUSES.includes(status) && { status: status as DiffFile['status'] }),
      text: words(text, 2000),
      ...shown,
    })
  }
  if (steps.length === 0) return null

  const walk: SharedWalk = {
    v: 1,
    title,
    ...optional('intro', words(intro, 4000)),
    ...optional('outro', words(outro, 4000)),
    ...(isAgentKind(agent) && { agent }),
    at: timeOf(at),
    files: new Set(steps.map(({ file }) => file)).size,
    added: lines['+'],
    removed: lines['-'],
    steps,
  }
  return { walk, hidden: hidden.size }
}

/** Returns the hunks that have lines to show. Adds all valid lines to `count`, by type. */
function cleanHunks(given: unknown[], count: Record<DiffLine['t'], number>): Pick<SharedStep, 'hunks' | 'cut'> {
  const hunks: SharedHunk[] = []
  const mask = lineMask()
  let shown = 0
  let cut = 0
  for (const { lines: givenLines, oldStart, newStart } of given.map(asObject)) {
    const lines: SharedLine[] = []
    for (const line of asList(givenLines)) {
      if (!isLine(line)) continue
      const [type, text] = line
      count[type]++
      if (shown === MOST_LINES) {
        cut++
        continue
      }
      shown++
      lines.push([type, shorten(mask(text))])
    }
    if (lines.length > 0) hunks.push({ oldStart: lineNumber(oldStart), newStart: lineNumber(newStart), lines })
  }
  return cut ? { hunks, cut } : { hunks }
}

const shorten = (line: string) => (line.length > LONGEST_LINE ? `${line.slice(0, LONGEST_LINE)}…` : line)

// Hide secrets before cutting the text, since half a key is no longer recognized.
const words = (value: unknown, length: number) => hideSecrets(trimmed(value)).slice(0, length)

const optional = (name: 'intro' | 'outro', text: string) => (text ? { [name]: text } : {})

const isPath = (value: unknown): value is string =>
  typeof value === 'string' && value !== '' && value.length <= LONGEST_PATH && !/[\0\n]/.test(value)

const isLine = (value: unknown): value is SharedLine =>
  Array.isArray(value) && ['+', '-', ' '].includes(value[0]) && typeof value[1] === 'string'

const lineNumber = (value: unknown) =>
  Number.isInteger(value) && (value as number) >= 0 && (value as number) < 1e9 ? (value as number) : 0

function timeOf(value: unknown): string {
  const time = typeof value === 'number' && value > 0 ? new Date(value) : new Date()
  return (Number.isNaN(time.getTime()) ? new Date() : time).toISOString()
}
