import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Address, BodyOf, QueryOf, RawReply, ReplyOf } from '../../../common/engine-api.ts'
import type { KeysOf, Unchecked } from '../../../common/json-values.ts'
import { Refused } from '../../base/refused.ts'
import type { AnalyzedSession, WorktreeSession } from '../../work/change/worktree-session.ts'
import type { EngineContext } from '../context/context.ts'
import { body, json, WITH_PICTURE } from './http.ts'

/** Returned by a handler that has written the response itself. */
export const SENT: RawReply = { raw: true }

export const DONE = { ok: true } as const

/** A request, with the change that its URL names. */
export interface Call {
  engine: EngineContext
  request: IncomingMessage
  response: ServerResponse
  url: URL
  /** The query parameter `s`. */
  changeId: string | undefined
  change: WorktreeSession | undefined
}

export interface ChangeCall extends Call {
  change: AnalyzedSession
}

/** The data sent to an address. It isn't validated: any member may be missing, and the body's may have any type. */
export interface Sent<A extends Address> {
  query: { readonly [K in KeysOf<QueryOf<A>>]?: string }
  body: Unchecked<BodyOf<A>>
}

type Answer<A extends Address> = ReplyOf<A> | RawReply

/**
 * Handlers by address. Each returns the reply, or throws a `Refused`. To reply with another status than 200, it sets
 * `response.statusCode`.
 */
export type Routes<C extends Call = Call> = {
  readonly [A in Address]?: (call: C & Sent<A>) => Answer<A> | Promise<Answer<A>>
}

/**
 * Rejects handlers that return members which `EngineApi` doesn't have. Otherwise, the compiler would miss the engine's
 * code if an optional member of a reply is renamed.
 */
type WithKnownMembers<R> = {
  readonly [A in keyof R & Address]: R[A] extends (call: never) => infer Reply
    ? Exclude<KeysOf<Awaited<Reply>>, KeysOf<Answer<A>>> extends never
      ? unknown
      : never
    : never
}

/** Handlers that need an analyzed change. */
export type ChangeRoutes = Routes<ChangeCall>

export const unknownChange = () => new Refused('Unknown session. It may have finished.', 404)

type Handler<C> = (call: C & { query: object; body: object }) => unknown

interface Route<C> {
  method: string
  path: RegExp
  handler: Handler<C>
  /** The largest body in bytes, if it isn't the usual one. */
  most?: number
}

/** In bytes, for bodies with more than text: a walkthrough with its code, or a picture. */
const LIMITS: { readonly [A in Address]?: number } = {
  'POST /api/account/share': 100 * 2 ** 20,
  'POST /api/account/feedback': WITH_PICTURE,
  'POST /api/notes': WITH_PICTURE,
  'POST /api/notes/:id': WITH_PICTURE,
}

/** Returns a function that answers a request, or returns false if none of the routes is meant. */
export function createRouter<C extends Call, R extends Routes<C>>(
  routes: R & WithKnownMembers<R>,
): (call: C) => Promise<boolean> {
  const known = Object.entries<unknown>(routes).map(([address, handler]): Route<C> => {
    const [method = '', path = ''] = address.split(' ')
    // Names in addresses, such as `:id`, stand for a part of the path.
    const pattern = new RegExp(`^${path.replace(/:(\w+)/g, '(?<$1>[\\w.]+)')}$`)
    return { method, path: pattern, handler: handler as Handler<C>, most: LIMITS[address as Address] }
  })
  // Complete paths come before patterns, which would match them, too.
  known.sort((a, b) => Number(a.path.source.includes('(')) - Number(b.path.source.includes('(')))
  const find = (method: string | undefined, path: string) => {
    const here = known.filter((route) => route.path.test(path))
    // Any method reads a path that can only be read.
    const isReadOnly = here.every((route) => route.method === 'GET')
    return isReadOnly ? here[0] : here.find((route) => route.method === method)
  }

  return async (call) => {
    const { request, response, url } = call
    const route = find(request.method, url.pathname)
    if (!route) return false
    // Of a repeated parameter, the first value counts, as for `changeId`.
    const sent = Object.fromEntries([...url.searchParams].reverse())
    const query = { ...sent, ...route.path.exec(url.pathname)?.groups }
    const reply = await route.handler({
      ...call,
      query,
      body: route.method === 'GET' ? {} : await body(request, route.most),
    })
    if (reply !== SENT) json(response, reply, response.statusCode)
    return true
  }
}
