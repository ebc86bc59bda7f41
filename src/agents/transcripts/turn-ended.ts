import { latestLines } from './transcript-lines.ts'
import { messageIn, object, parse } from './transcript-messages.ts'

const LAST_BYTES = 256 * 1024
const OVER = ['task_complete', 'turn_complete', 'turn_aborted']
const UNDER_WAY = ['task_started', 'turn_started', 'user_message']

/** Whether the latest turn in a transcript is over, as after Esc, which no hook reports. False when it doesn't tell. */
export function turnEnded(file: string): boolean {
  for (const text of latestLines(file, LAST_BYTES)) {
    const line = parse(text)
    if (!line) continue
    const event = line.type === 'event_msg' && String(object(line.payload).type)
    if (event && OVER.includes(event)) return true
    if (event && UNDER_WAY.includes(event)) return false
    // Claude Code notes only that a turn was stopped.
    if (line.type === 'assistant') return false
    if (line.type === 'user') return /^\s*\[Request interrupted by user/.test(messageIn(line)?.texts.join('') ?? '')
  }
  return false
}
