import { NEXT, type RouteGroup } from '../route.ts'

/** The agents' browser and its tabs: `/api/browser`. */
export const browserRoutes: RouteGroup = () => NEXT
