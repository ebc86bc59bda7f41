import type { IncomingMessage, ServerResponse } from 'node:http'
import { type JsonObject, jsonIn } from '../../../common/json-values.ts'

const MB = 2 ** 20
const MAX_BODY = 10 * MB
/** In bytes, for a body with a picture of up to 20 MB in Base64. */
export const WITH_PICTURE = 30 * MB

export class TooLarge extends Error {
  constructor(most: number) {
    super(`That is too much at once: at most ${most / MB} MB can be sent.`)
  }
}

/**
 * Returns the request's JSON object or list, or an empty object for any other body. Its members aren't validated.
 * Rejects only with `TooLarge`.
 */
export async function body(request: IncomingMessage, most = MAX_BODY): Promise<JsonObject> {
  const value = jsonIn(await read(request, most))
  return typeof value === 'object' && value !== null ? (value as JsonObject) : {}
}

function read(request: IncomingMessage, most: number): Promise<string> {
  return new Promise((resolve, reject) => {
    let chunks: Buffer[] = []
    let size = 0
    request.on('data', (chunk: Buffer) => {
      size += chunk.length
      if (size <= most) return void chunks.push(chunk)
      // Keep reading but discard the data: a client that is cut off while sending may never read the error.
      chunks = []
      reject(new TooLarge(most))
    })
    request.on('end', () => resolve(Buffer.concat(chunks).toString()))
    request.on('error', () => resolve(''))
  })
}

/** Returns the value if it is one of the known ones. */
export const oneOf = <T extends string>(known: readonly T[], value: unknown): T | undefined =>
  known.find((each) => each === value)

/** Returns the first `most` strings of a list that are shorter than `length`. */
export const texts = (list: readonly unknown[], length: number, most: number): string[] =>
  list.filter((value) => typeof value === 'string' && value.length < length).slice(0, most) as string[]

/** Responds with JSON. An error is an object whose `error` is a sentence for the user. */
export function json(response: ServerResponse, data: unknown, status = 200): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(data))
}
