import { asObject, jsonIn, trimmed } from '../../../common/json-values.ts'
import { parseJson, withoutThinking } from '../models/answer.ts'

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
