import type { IncomingMessage, ServerResponse } from 'node:http'
import { text } from 'node:stream/consumers'

/** The request's JSON object or list; an empty object for any other body. Never fails. */
export async function body(request: IncomingMessage): Promise<Record<string, unknown>> {
  try {
    const value: unknown = JSON.parse((await text(request)) || '{}')
    return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {}
  } catch {
    return {}
  }
}

/** A body's member when it is a text. */
export const str = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined)

/** A value when it is one of those known. */
export const oneOf = <T extends string>(known: readonly T[], value: unknown): T | undefined =>
  known.find((each) => each === value)

/** The first texts of a body's list that are shorter than `length`. */
export const texts = (list: readonly unknown[], length: number, most: number): string[] =>
  list.filter((value) => typeof value === 'string' && value.length < length).slice(0, most) as string[]

/** A body's member when it is an object; lists aren't. */
export const record = (value: unknown): Record<string, unknown> | undefined =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Record<string, unknown>) : undefined

/** Answers with JSON. A failure is an object whose `error` is a sentence for the person. */
export function json(response: ServerResponse, data: unknown, status = 200): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(data))
}
