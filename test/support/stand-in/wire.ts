import { createInterface } from 'node:readline'

/** Exchanges JSON objects with the test, one per line. */
export interface Wire {
  say(call: string, members?: Record<string, unknown>): void
  /** Handles the lines received so far and all later ones. Doesn't wait for one to finish before it starts the next. */
  open(): void
}

export interface Told {
  do: string
  [member: string]: unknown
}

/** Uses standard input and output. `act` returns the result of a line; `ended` is called when the input has closed. */
export function createWire(act: (told: Told) => unknown, ended: () => void): Wire {
  const waiting: string[] = []
  let opened = false

  const say: Wire['say'] = (call, members = {}) => {
    process.stdout.write(`${JSON.stringify({ call, ...members })}\n`)
  }

  async function take(line: string): Promise<void> {
    let id: unknown
    try {
      const told = parse(line)
      id = told.id
      const value = (await act(told)) ?? null
      if (typeof id === 'number') say('result', { id, value })
    } catch (error) {
      const text = error instanceof Error ? error.message : String(error)
      if (typeof id === 'number') say('result', { id, error: text })
      else process.stderr.write(`${text}\n`)
    }
  }

  const lines = createInterface({ input: process.stdin })
  lines.on('line', (line) => {
    if (line.trim() === '') return
    if (opened) void take(line)
    else waiting.push(line)
  })
  lines.on('close', ended)

  return {
    say,
    open() {
      if (opened) return
      opened = true
      for (const line of waiting.splice(0)) void take(line)
    },
  }
}

function parse(line: string): Told {
  let told: unknown
  try {
    told = JSON.parse(line)
  } catch {
    throw new Error(`This line is no JSON: ${line}`)
  }
  // Other checks belong to `act`, so that its error is returned with the line's id.
  if (typeof told !== 'object' || told === null || Array.isArray(told))
    throw new Error(`This line is no object: ${line}`)
  return { do: '', ...told }
}
