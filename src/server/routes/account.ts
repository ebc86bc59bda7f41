import { NEXT, type RouteGroup } from '../route.ts'

/** Sign-in, share links, feedback and usage events: `/api/account` and below, `/api/usage`. */
export const accountRoutes: RouteGroup = () => NEXT
