import { NEXT, type RouteGroup } from '../route.ts'

/** The watched repositories, their atlases and profiles: `/api/repos`, `/api/atlas` and others. */
export const reposRoutes: RouteGroup = () => NEXT
