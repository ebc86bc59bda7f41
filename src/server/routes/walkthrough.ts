import { type ChangeRouteGroup, NEXT } from '../route.ts'

/** Walkthroughs of a change and of a comment's answer: `/api/walkthrough` and others. */
export const walkthroughRoutes: ChangeRouteGroup = () => NEXT
