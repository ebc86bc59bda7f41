import { NEXT, type RouteGroup } from '../route.ts'

/** The agents' browser and the notes left on its pages: `/api/browser` and `/api/notes`. */
export const browserRoutes: RouteGroup = () => NEXT
