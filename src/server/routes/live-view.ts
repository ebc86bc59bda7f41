import { NEXT, type RouteGroup } from '../route.ts'

/** Watching a tab of the agents' browser, and taking its mouse and keys: `/api/browser/stream` and `/api/browser/input`. */
export const liveViewRoutes: RouteGroup = () => NEXT
