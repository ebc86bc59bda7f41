import { asObject, type JsonObject, jsonIn } from '../../../common/json-values.ts'
import { messageOf } from '../../base/message-of.ts'

/** An error whose message is a short sentence for the page. */
export class StoryError extends Error {
  override name = 'StoryError'
}

export class NotJson extends StoryError {
  override name = 'NotJson'
  constructor() {
    super("The model's answer wasn't the JSON asked for. Try again, or pick another model in Settings.")
  }
}

/** Returns a message for the page about any error. */
export function storyError(error: unknown): string {
  if (error instanceof StoryError) return error.message
  return `Couldn't write the story: ${messageOf(error)}`.slice(0, 160)
}

/** Parses the JSON in an answer, despite thinking, code fences, greetings and trailing commas. Throws `NotJson`. */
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

/** Returns a parser for objects with at least one of these members. It throws `NotJson` for other answers. */
export const objectWith =
  (...members: readonly string[]) =>
  (answer: string): JsonObject => {
    const object = asObject(parseJson(answer))
    if (!members.some((name) => name in object)) throw new NotJson()
    return object
  }

/** Parses a model's answer, and asks again once if it isn't the expected JSON. `anew` then skips cached answers. */
export async function askJson<T = unknown>(
  ask: (anew: boolean) => Promise<string>,
  read: (answer: string) => T = parseJson as (answer: string) => T,
): Promise<T> {
  const first = await ask(false)
  try {
    return read(first)
  } catch (error) {
    if (!(error instanceof NotJson)) throw error
    console.log('[quillmap] answer was not JSON; asking once more')
  }
  return read(await ask(true))
}

export const withoutThinking = (answer: string): string => answer.replace(/<(think|thinking)>[\s\S]*?<\/\1>/gi, '')
