import { type ChangeRouteGroup, NEXT } from '../route.ts'

/** What to check before merging: `/api/risks` and others. */
export const risksRoutes: ChangeRouteGroup = () => NEXT
