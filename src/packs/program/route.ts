import type { Expression } from './code.ts'
import type { FunctionValue, PathText, Router, Value } from './values.ts'

export interface Route {
  router: Router
  /** "GET", "ALL", … */
  methods: string[]
  path: PathText
  file: string
  /** The code that adds the route: a call, or the row of a table. */
  code: Expression
  /** The code that calls the library, which may be in a function that gets the route from other code. */
  addedBy: Expression
  /** The function that handles it, unless it is written in `code`. */
  handledBy?: FunctionValue
  /** The argument with the handler. */
  handler?: Expression
  /** The handler, with the functions around it. */
  answeredBy?: Value
  /** Set if the handler is a router, too. Then this is a route only if that has none. */
  below?: Router
  /** Set if the code only looks like a route. It is one unless other code adds a route for the same code. */
  isAssumed?: true
}

/** The path of a router, with the router at its start. */
interface Place {
  top: Router
  parts: readonly PathText[]
}

const MOST_LEVELS = 100
const MOST_PLACES = 40

/** Returns a function for the places of a router, which has several if it is mounted repeatedly. */
export function routerPlaces(): (router: Router) => readonly Place[] {
  const known = new Map<Router, readonly Place[]>()
  const placesOf = (router: Router, levels: number): readonly Place[] => {
    const found = known.get(router)
    if (found || levels === 0) return found ?? []
    // A router may contain itself.
    known.set(router, [])
    const outer = router.parent
      ? placesOf(router.parent, levels - 1)
      : router.mounts.flatMap(({ on, path }) =>
          placesOf(on, levels - 1).map(({ top, parts }) => ({ top, parts: [...parts, path] })),
        )
    const all = outer.length > 0 ? outer : [{ top: router, parts: [] }]
    const places = all
      .slice(0, MOST_PLACES)
      .map(({ top, parts }) => ({ top, parts: router.path === '' ? parts : [...parts, router.path] }))
    known.set(router, places)
    return places
  }
  return (router) => placesOf(router, MOST_LEVELS)
}
