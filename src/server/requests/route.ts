import type { IncomingMessage, ServerResponse } from 'node:http'
import type { AnalyzedSession, WorktreeSession } from '../../work/change/worktree-session.ts'
import type { EngineContext } from '../context/context.ts'

/** Returned by a route group that doesn't handle the request. It must not have touched the response. */
export const NEXT = Symbol('next')

type Answered = typeof NEXT | void

/** A request, with the change that its URL names. */
export interface Call {
  context: EngineContext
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

/** Handles the requests of one area. */
export type RouteGroup = (call: Call) => Answered | Promise<Answered>
export type ChangeRouteGroup = (call: ChangeCall) => Answered | Promise<Answered>
