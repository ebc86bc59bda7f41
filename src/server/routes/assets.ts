import { NEXT, type RouteGroup } from '../route.ts'

/** Pictures and recordings that agents attached: `/api/assets/<name>`. */
export const assetsRoutes: RouteGroup = () => NEXT
