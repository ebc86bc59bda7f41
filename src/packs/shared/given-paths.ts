import { joinPath } from './http.ts'

/** The path that a function is given, in its routes: `r.Get(path+"/:id", show)` adds `/‹›/:id`. */
export const GIVEN_PATH = '/‹›'

/** Adds the path that a call gives a function to that of the router: `/api/‹/orders›`. */
export const givingPath = (prefix: string, given: string): string => joinPath(prefix, `‹${given}›`)

/** Replaces each given path by the one from the last call before it: `/api/‹/orders›/‹›/:id` becomes "/api/orders/:id". */
export function withGivenPaths(path: string): string {
  if (!path.includes('‹')) return path
  let last: string | undefined
  const whole = path.replace(/‹([^‹›]*)›/g, (use, given: string) => {
    if (!given) return last ?? use
    last = given
    return ''
  })
  return joinPath(whole.replace(/\/{2,}/g, '/'))
}
