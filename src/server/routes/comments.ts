import { type ChangeRouteGroup, NEXT } from '../route.ts'

/** Review comments and starting agents: `/api/comments` and others. */
export const commentsRoutes: ChangeRouteGroup = () => NEXT
