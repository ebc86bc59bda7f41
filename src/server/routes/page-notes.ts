import { NEXT, type RouteGroup } from '../route.ts'

/** The notes on pages that wait to be sent: `/api/notes`. */
export const pageNotesRoutes: RouteGroup = () => NEXT
