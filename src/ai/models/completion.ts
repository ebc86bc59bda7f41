import { asList, asObject, asText, type JsonObject, objectIn } from '../../../common/json-values.ts'

export interface Reply {
  ok: boolean
  status: number
  statusText: string
  json: JsonObject
}

/** Reads a streamed chat completion. If the connection breaks, the text so far counts, since it has been paid for. */
export async function readStream(answer: Response, onText: (soFar: string) => void): Promise<Record<string, unknown>> {
  const seen: Record<string, unknown> = {}
  let content = ''
  const take = (line: string) => {
    if (!line.startsWith('data: ')) return
    // `[DONE]` at the end of the stream isn't JSON, and is read as an empty object.
    const event = objectIn(line.slice(6))
    for (const name of ['error', 'provider', 'usage']) if (event[name]) seen[name] = event[name]
    const delta = asObject(asObject(asList(event.choices)[0]).delta).content
    if (typeof delta !== 'string' || delta === '') return
    content += delta
    onText(content)
  }
  let rest = ''
  const decoder = new TextDecoder()
  try {
    for await (const piece of answer.body ?? []) {
      const lines = (rest + decoder.decode(piece, { stream: true })).split('\n')
      rest = lines.pop() ?? ''
      for (const line of lines) take(line)
    }
  } catch (error) {
    if (content === '') throw error
  }
  take(rest)
  return { choices: [{ message: { content } }], ...seen }
}

export function contentIn(answer: Record<string, unknown>): string {
  return asText(asObject(asObject(asList(answer.choices)[0]).message).content)
}
