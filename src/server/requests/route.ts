import type { IncomingMessage, ServerResponse } from 'node:http'
import type { AnalyzedSession, WorktreeSession } from '../../work/session/worktree-session.ts'
import type { EngineContext } from '../context/context.ts'

/** What a route group returns, with the response untouched, when the request is none of its own. */
export const NEXT = Symbol('next')

type Answered = typeof NEXT | void

/** Answers the requests of one area. `s` is the query's session id, `session` the change that it names. */
export type RouteGroup = (
  context: EngineContext,
  request: IncomingMessage,
  response: ServerResponse,
  url: URL,
  s: string | undefined,
  session: WorktreeSession | undefined,
) => Answered | Promise<Answered>

/** A route group that answers only for a change that has been analysed. */
export type ChangeRouteGroup = (
  context: EngineContext,
  request: IncomingMessage,
  response: ServerResponse,
  url: URL,
  s: string,
  session: AnalyzedSession,
) => Answered | Promise<Answered>
