import { groupBy } from '../../../../common/group-by.ts'
import type { FoundRoute } from '../../program/routes.ts'

const FEWEST_PATHS = 5
const LEAST_SHARE = 0.8

const shapeOf = ({ field }: FoundRoute): string => field.replace(/:\w+\*?/g, '*')

/**
 * An application may support several frameworks, with a file for each that adds the same routes. If one file names the
 * HTTP methods and another accepts all of them, returns the routes of both with these methods.
 */
export function withNamedMethods(routes: readonly FoundRoute[]): FoundRoute[] {
  const files = groupBy(routes, ({ file }) => file)
  const named = Array.from(files, ([file, own]) => ({
    file,
    byPath: groupBy(
      own.filter(({ root }) => root !== 'ALL'),
      shapeOf,
    ),
  }))
  return [...files].flatMap(([file, own]) => {
    const paths = [...new Set(own.filter(({ root }) => root === 'ALL').map(shapeOf))]
    const least = Math.max(FEWEST_PATHS, LEAST_SHARE * paths.length)
    const other = named.find(
      (each) =>
        each.file !== file &&
        each.byPath.size >= least &&
        paths.filter((path) => each.byPath.has(path)).length >= least,
    )
    return own.flatMap((route) => {
      const same = route.root === 'ALL' ? other?.byPath.get(shapeOf(route)) : undefined
      return same ? same.map(({ root }) => ({ ...route, root })) : route
    })
  })
}
