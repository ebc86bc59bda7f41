import type { FoundRoute } from '../../program/routes.ts'
import { nameOf } from './arguments.ts'

// No path of an application contains these names.
const MAJOR = ':VersionedFastAPI-major'
const MINOR = ':VersionedFastAPI-minor'

/** Converts `/v{major}` to a prefix in which `withVersion` replaces the numbers. */
export const versionedPath = (format: string): string => format.replace('{major}', MAJOR).replace('{minor}', MINOR)

/** Adds the version of a route to its path. A decorator sets it: `@version(2, 1)` */
export function withVersion<T extends FoundRoute>(route: T): T {
  if (!route.field.includes(':VersionedFastAPI')) return route
  const decorator = route.handledBy?.code.decorators?.find((each) => nameOf(each) === 'version')
  const given = decorator?.is === 'call' ? decorator.given : []
  const [major = '1', minor = '0'] = given.map(({ value }) => (value.is === 'constant' ? `${value.value}` : undefined))
  return { ...route, field: route.field.replace(MAJOR, major).replace(MINOR, minor) }
}
