import { NEXT, type RouteGroup } from '../route.ts'

/** What lies under a point of a watched tab's page: `/api/browser/annotate`. */
export const annotateRoutes: RouteGroup = () => NEXT
