import type { Question } from '../../../common/records/comments.ts'

// What all agents' transcripts have in common: lines of JSON.

/** A line's object. Nothing in it is certain: the format is the agents' own. */
export type Line = Record<string, unknown>

/** The text of a line that names a comment. */
export const NAMES_COMMENT = /\[[0-9a-f]{6}\]/
const COMMENT_IDS = /(?<=\[)[0-9a-f]{6}(?=\])/g

/** The object or list in a JSON text; undefined when the text isn't whole. */
export function parse(text: unknown): Line | undefined {
  try {
    return object(JSON.parse(String(text)))
  } catch {
    return undefined
  }
}

/** Content is a text, or a list of texts and of parts of which some have one. */
export function textsIn(content: unknown): string[] {
  return [content].flat().flatMap((part) => {
    const text = typeof part === 'string' ? part : object(part).text
    return typeof text === 'string' ? text : []
  })
}

/** The comments that a text names, each once. Every message of ours to an agent names those it is about. */
export function commentsIn(text: string): string[] {
  return [...new Set(text.match(COMMENT_IDS))]
}

export function timeOf({ timestamp }: Line): string | undefined {
  return typeof timestamp === 'string' ? timestamp : undefined
}

/** The value if it is an object, else an empty one. */
export function object(value: unknown): Line {
  return typeof value === 'object' && value !== null ? (value as Line) : {}
}

/** The values of a list as objects; empty when it is none. */
export const partsOf = (list: unknown): Line[] => (Array.isArray(list) ? list.map(object) : [])

/** Whether the value is a text that says anything. */
export const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''

/** What a question can be answered with. Some are given as mere texts. */
export function optionsIn(options: unknown): Question['options'] {
  return [options].flat().flatMap((option) => {
    const { label, description } = isText(option) ? { label: option } : object(option)
    return isText(label) ? { label, ...(isText(description) && { description }) } : []
  })
}
