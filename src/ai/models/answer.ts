import { asList, asObject, asText, type JsonObject, jsonIn, objectIn, trimmed } from '../../base/as-object.ts'
import { messageOf } from '../../base/message-of.ts'

/** A failure whose message is a short sentence for the page, which says what to do where that is known. */
export class StoryError extends Error {
  override name = 'StoryError'
}

/** The model answered, but not with the JSON it was asked for. */
export class NotJson extends StoryError {
  override name = 'NotJson'
  constructor() {
    super("The model's answer wasn't the JSON asked for. Try again, or pick another model in Settings.")
  }
}

/** Any failure as a sentence for the page. */
export function storyError(error: unknown): string {
  if (error instanceof StoryError) return error.message
  return `Couldn't write the story: ${messageOf(error)}`.slice(0, 160)
}

/** The value in a model's answer, whatever stands around it: models think aloud, fence, greet, and leave commas behind. */
export function parseJson(answer: string): unknown {
  const text = withoutThinking(answer)
    .trim()
    .replace(/^```(?:json)?\s*/, '')
    .replace(/\s*```$/, '')
  const [object] = /\{[\s\S]*\}/.exec(text) ?? []
  const candidates = object ? [text, object] : [text]
  for (const candidate of [...candidates, ...candidates.map((each) => each.replace(/,(?=\s*[}\]])/g, ''))]) {
    const value = jsonIn(candidate)
    if (value !== undefined) return value
  }
  throw new NotJson()
}

/** Gives what reads an answer with one of these members at least: an object without any is another one than was asked for. */
export const objectWith =
  (...members: readonly string[]) =>
  (answer: string): JsonObject => {
    const object = asObject(parseJson(answer))
    if (!members.some((name) => name in object)) throw new NotJson()
    return object
  }

/** Reads what a model answers, and asks once more when that wasn't JSON. Any other failure passes at once. */
export async function askJson<T = unknown>(
  ask: () => Promise<string>,
  read: (answer: string) => T = parseJson as (answer: string) => T,
): Promise<T> {
  const first = await ask()
  try {
    return read(first)
  } catch (error) {
    if (!(error instanceof NotJson)) throw error
    console.log('[quillmap] answer was not JSON; asking once more')
  }
  return read(await ask())
}

/** One file's lines as a model wrote them, unchecked. */
export interface AnsweredFile {
  path: string
  role: string
  change: string
  why: string
  /** Another changed file that the why is about. */
  link?: string
  /** Where the why is written, as the model says. */
  source?: { kind: string; ref: string; quote: string }
}

/** The files in an answer with file lines. Of one that was cut short, those that it finished. */
export function filesIn(answer: string): AnsweredFile[] {
  return entriesIn(answer).flatMap((entry) => {
    const { path, role, change, what, why, link, source_kind, source_ref, quote } = asObject(entry)
    if (typeof path !== 'string') return []
    const source = { kind: trimmed(source_kind), ref: trimmed(source_ref), quote: trimmed(quote) }
    return {
      path: path.trim(),
      role: trimmed(role),
      change: trimmed(change) || trimmed(what),
      why: trimmed(why),
      ...(trimmed(link) && { link: trimmed(link) }),
      ...(source.quote && { source }),
    }
  })
}

function entriesIn(answer: string): unknown[] {
  try {
    const { files } = asObject(parseJson(answer))
    if (Array.isArray(files)) return files
  } catch {
    // Of one that was cut short, what it finished counts.
  }
  // Small models also leave out what is around the files.
  const flat = withoutThinking(answer).match(/\{(?:[^{}"]|"(?:[^"\\]|\\.)*")*\}/g) ?? []
  return flat.map(jsonIn).filter((entry) => asObject(entry).path)
}

/** What a walkthrough's answer holds that is still being written, or was cut short: its intro and its finished steps. */
export function partialWalk(answer: string): { intro?: string; steps: unknown[] } | undefined {
  const text = withoutThinking(answer)
  const intro = jsonIn(/"intro"\s*:\s*("(?:[^"\\]|\\.)*")/.exec(text)?.[1] ?? '')
  const list = /"steps"\s*:\s*\[/.exec(text)
  const steps = list ? objectsFrom(text, list.index + list[0].length) : []
  if (typeof intro !== 'string') return steps.length > 0 ? { steps } : undefined
  return { intro, steps }
}

/** The finished objects of a list whose first entry begins at this place. */
function objectsFrom(text: string, start: number): unknown[] {
  const objects: unknown[] = []
  let depth = 0
  let begin = start
  for (let at = start; at < text.length; at++) {
    const character = text[at]
    if (character === '"') {
      for (at++; at < text.length && text[at] !== '"'; at++) if (text[at] === '\\') at++
    } else if (character === '{') {
      if (depth++ === 0) begin = at
    } else if (character === '}' && depth > 0) {
      if (--depth > 0) continue
      const object = jsonIn(text.slice(begin, at + 1))
      if (object !== undefined) objects.push(object)
    } else if (character === ']' && depth === 0) {
      break
    }
  }
  return objects
}

/** An answer as chat-completions services give it, read from a stream; `onText` hears the text so far with each piece. */
export async function readStream(answer: Response, onText: (soFar: string) => void): Promise<Record<string, unknown>> {
  const seen: Record<string, unknown> = {}
  let content = ''
  const take = (line: string) => {
    if (!line.startsWith('data: ')) return
    // What doesn't parse marks the end, or keeps the connection alive.
    const event = objectIn(line.slice(6))
    for (const name of ['error', 'provider', 'usage']) if (event[name]) seen[name] = event[name]
    const delta = asObject(asObject(asList(event.choices)[0]).delta).content
    if (typeof delta !== 'string' || delta === '') return
    content += delta
    onText(content)
  }
  let rest = ''
  const decoder = new TextDecoder()
  for await (const piece of answer.body ?? []) {
    const lines = (rest + decoder.decode(piece, { stream: true })).split('\n')
    rest = lines.pop() ?? ''
    for (const line of lines) take(line)
  }
  take(rest)
  return { choices: [{ message: { content } }], ...seen }
}

/** The text in an answer of a chat-completions service; '' when it has none. */
export function contentIn(answer: Record<string, unknown>): string {
  return asText(asObject(asObject(asList(answer.choices)[0]).message).content)
}

const withoutThinking = (answer: string) => answer.replace(/<(think|thinking)>[\s\S]*?<\/\1>/gi, '')
