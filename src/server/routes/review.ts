import { type ChangeRouteGroup, NEXT, type RouteGroup } from '../route.ts'

/** Checking out someone else's branch or pull request: `/api/review` and `/api/review/cancel`. */
export const reviewRoutes: RouteGroup = () => NEXT

/** Refreshing and removing such a checkout: `/api/review/refresh` and `/api/review/remove`. */
export const reviewSessionRoutes: ChangeRouteGroup = () => NEXT
