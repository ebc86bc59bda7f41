import { NEXT, type RouteGroup } from '../route.ts'

/** Settings, connecting agents and the choice of AI: `/api/setup`, `/api/settings` and others. */
export const setupRoutes: RouteGroup = () => NEXT
