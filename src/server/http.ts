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

/** Answers with JSON. A failure is an object whose `error` is a sentence for the person. */
export function json(response: ServerResponse, data: unknown, status = 200): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(data))
}
