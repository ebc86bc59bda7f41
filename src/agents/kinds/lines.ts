import { asObject, isText, type JsonObject } from '../../../common/json-values.ts'
import type { Question } from '../../../common/records/comments.ts'

// Helpers for the transcripts of all agents, which consist of JSON lines.

/** A parsed line. Check every member: agents can change their format at any time. */
export type Line = JsonObject

export const NAMES_COMMENT = /\[[0-9a-f]{6}\]/
const COMMENT_IDS = /(?<=\[)[0-9a-f]{6}(?=\])/g

/** Returns the texts in a message's content, which is a text or a list of texts and other parts. */
export function textsIn(content: unknown): string[] {
  return [content].flat().flatMap((part) => {
    const text = typeof part === 'string' ? part : asObject(part).text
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

/** Parses the options of a question. Some are plain texts. */
export function optionsIn(options: unknown): Question['options'] {
  return [options].flat().flatMap((option) => {
    const { label, description } = isText(option) ? { label: option } : asObject(option)
    return isText(label) ? { label, ...(isText(description) && { description }) } : []
  })
}
