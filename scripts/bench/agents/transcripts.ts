import { closeSync, existsSync, openSync, readSync, statSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { scanQuestions } from '../../../src/agents/transcripts/questions.ts'
import { nearEnd, newLines } from '../../../src/agents/transcripts/transcript-lines.ts'
import type { BenchInput } from '../input/input.ts'
import type { Row } from '../input/row.ts'

const LAST = 4 * 2 ** 20
// A single run is too short to measure.
const TIMES = 50

/** The engine does this when it sees a long conversation for the first time. */
export const firstQuestions: Row = {
  name: `${TIMES} first searches for questions in a transcript of 300 MB`,
  against: 'reading and splitting its last 4 MiB',
  async measure(input) {
    const file = transcriptOf(input)
    for (let n = 0; n < TIMES; n++) scanQuestions(newLines(nearEnd(file, LAST)!))
  },
  async unavoidable(input) {
    const file = transcriptOf(input)
    for (let n = 0; n < TIMES; n++) {
      const open = openSync(file, 'r')
      const bytes = Buffer.allocUnsafe(LAST)
      readSync(open, bytes, 0, LAST, statSync(file).size - LAST)
      closeSync(open)
      bytes.toString().split('\n')
    }
  },
}

/** Returns the file of a conversation in which the agent reads files, and sometimes says what it is doing. */
function transcriptOf({ folder }: BenchInput): string {
  const file = join(folder, 'transcript.jsonl')
  if (existsSync(file)) return file
  const code = 'export const next = (value: number) => value + 1\n'
  const timestamp = '2030-01-01T00:00:00.000Z'
  const steps = Array.from({ length: 400 }, (_, n) => [
    { type: 'assistant', message: { role: 'assistant', content: [{ type: 'text', text: `Now part ${n}.` }] } },
    {
      type: 'assistant',
      message: { role: 'assistant', content: [{ type: 'tool_use', id: `toolu_${n}`, name: 'Read' }] },
    },
    {
      type: 'user',
      message: {
        role: 'user',
        content: [{ type: 'tool_result', tool_use_id: `toolu_${n}`, content: code.repeat(n % 200) }],
      },
    },
  ])
  const text = steps.flat().map((line) => `${JSON.stringify({ timestamp, ...line })}\n`)
  const part = Buffer.from(text.join(''))
  const open = openSync(file, 'w')
  for (let size = 0; size < 300 * 2 ** 20; size += part.length) writeSync(open, part)
  closeSync(open)
  return file
}
