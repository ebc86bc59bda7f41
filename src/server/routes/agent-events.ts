import { NEXT, type RouteGroup } from '../route.ts'

/** What the agents' hooks report: `/api/agent-event`. */
export const agentEventsRoutes: RouteGroup = () => NEXT
