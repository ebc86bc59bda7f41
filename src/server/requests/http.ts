import type { IncomingMessage, ServerResponse } from 'node:http'
import { type JsonObject, jsonIn } from '../../../common/json-values.ts'

const MB = 2 ** 20
const MAX_BODY = 10 * MB
/** The limit for a body that brings a picture of up to 20 MB, in Base64. */
export const WITH_PICTURE = 30 * MB

/** What a request brings: its members may be anything. */
export type Body = JsonObject

/** A body that is larger than its route takes. */
export class TooLarge extends Error {
  constructor(most: number) {
    super(`That is too much at once: at most ${most / MB} MB can be sent.`)
  }
}

/** The request's JSON object or list; an empty object for any other body. Fails only with `TooLarge`. */
export async function body(request: IncomingMessage, most = MAX_BODY): Promise<Body> {
  const value = jsonIn(await read(request, most))
  return typeof value === 'object' && value !== null ? (value as Body) : {}
}

function read(request: IncomingMessage, most: number): Promise<string> {
  return new Promise((resolve, reject) => {
    let chunks: Buffer[] = []
    let size = 0
    request.on('data', (chunk: Buffer) => {
      size += chunk.length
      if (size <= most) return void chunks.push(chunk)
      // What still comes is thrown away: whoever is cut off while sending may never read why.
      chunks = []
      reject(new TooLarge(most))
    })
    request.on('end', () => resolve(Buffer.concat(chunks).toString()))
    request.on('error', () => resolve(''))
  })
}

/** A value when it is one of those known. */
export const oneOf = <T extends string>(known: readonly T[], value: unknown): T | undefined =>
  known.find((each) => each === value)

/** The first texts of a body's list that are shorter than `length`. */
export const texts = (list: readonly unknown[], length: number, most: number): string[] =>
  list.filter((value) => typeof value === 'string' && value.length < length).slice(0, most) as string[]

/** Answers with JSON. A failure is an object whose `error` is a sentence for the person. */
export function json(response: ServerResponse, data: unknown, status = 200): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(data))
}
