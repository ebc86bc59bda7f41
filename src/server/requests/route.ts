import type { IncomingMessage, ServerResponse } from 'node:http'
import type { AnalyzedSession, WorktreeSession } from '../../work/change/worktree-session.ts'
import type { EngineContext } from '../context/context.ts'

/** What a route group returns, with the response untouched, when the request is none of its own. */
export const NEXT = Symbol('next')

type Answered = typeof NEXT | void

/** A request, with the change that its address names. */
export interface Call {
  context: EngineContext
  request: IncomingMessage
  response: ServerResponse
  url: URL
  /** The `s` of the query. */
  changeId: string | undefined
  change: WorktreeSession | undefined
}

/** A request about a change that has been analysed. */
export interface ChangeCall extends Call {
  change: AnalyzedSession
}

/** Answers the requests of one area. */
export type RouteGroup = (call: Call) => Answered | Promise<Answered>
export type ChangeRouteGroup = (call: ChangeCall) => Answered | Promise<Answered>
