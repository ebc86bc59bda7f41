import type { Question } from '../../../common/records/comments.ts'

// Helpers for the transcripts of all agents, which consist of JSON lines.

/** A parsed line. Check every member: agents can change their format at any time. */
export type Line = Record<string, unknown>

export const NAMES_COMMENT = /\[[0-9a-f]{6}\]/
const COMMENT_IDS = /(?<=\[)[0-9a-f]{6}(?=\])/g

/** Returns an object or list, or undefined if the text isn't valid JSON. */
export function parse(text: unknown): Line | undefined {
  try {
    return object(JSON.parse(String(text)))
  } catch {
    return undefined
  }
}

/** Returns the texts in a message's content, which is a text or a list of texts and other parts. */
export function textsIn(content: unknown): string[] {
  return [content].flat().flatMap((part) => {
    const text = typeof part === 'string' ? part : object(part).text
    return typeof text === 'string' ? text : []
  })
}

/**
 * Returns the ids of the comments that a text names, each once. All messages from Quillo contain the ids of their
 * comments.
 */
export function commentsIn(text: string): string[] {
  return [...new Set(text.match(COMMENT_IDS))]
}

export function timeOf({ timestamp }: Line): string | undefined {
  return typeof timestamp === 'string' ? timestamp : undefined
}

/** Returns an empty object if the value isn't one. */
export function object(value: unknown): Line {
  return typeof value === 'object' && value !== null ? (value as Line) : {}
}

/** Returns the items of a list as objects, or none if the value isn't a list. */
export const partsOf = (list: unknown): Line[] => (Array.isArray(list) ? list.map(object) : [])

/** Whether the value is a text that isn't blank. */
export const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''

/** Parses the options of a question. Some are plain texts. */
export function optionsIn(options: unknown): Question['options'] {
  return [options].flat().flatMap((option) => {
    const { label, description } = isText(option) ? { label: option } : object(option)
    return isText(label) ? { label, ...(isText(description) && { description }) } : []
  })
}
