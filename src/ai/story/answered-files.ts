import { asObject, jsonIn, trimmed } from '../../../common/json-values.ts'
import { parseJson, withoutThinking } from '../models/answer.ts'

/** A model's texts about one file, unchecked. */
export interface AnsweredFile {
  path: string
  role: string
  change: string
  why: string
  /** Path of another changed file that the reason refers to. */
  link?: string
  /** Where the reason is written, according to the model. */
  source?: { kind: string; ref: string; quote: string }
}

/** If the answer is cut off, returns its complete files. */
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
    // The answer may be cut off. Its complete files are found below.
  }
  // Small models also omit the JSON around the files.
  const flat = withoutThinking(answer).match(/\{(?:[^{}"]|"(?:[^"\\]|\\.)*")*\}/g) ?? []
  return flat.map(jsonIn).filter((entry) => asObject(entry).path)
}
