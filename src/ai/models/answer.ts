import { asObject, type JsonObject, jsonIn } from '../../../common/json-values.ts'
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

/**
 * Reads what a model answers, and asks once more when that wasn't JSON: `anew`, for the same answer wouldn't help. Any other
 * failure passes at once.
 */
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

/** The answer without what the model thought aloud before it. */
export const withoutThinking = (answer: string): string => answer.replace(/<(think|thinking)>[\s\S]*?<\/\1>/gi, '')
