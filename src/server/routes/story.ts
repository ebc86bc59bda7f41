import { type ChangeRouteGroup, NEXT } from '../route.ts'

/** The story of a change, explanations and Why?: `/api/story`, `/api/explain` and others. */
export const storyRoutes: ChangeRouteGroup = () => NEXT
