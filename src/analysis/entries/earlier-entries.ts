import { basename } from 'node:path/posix'
import { groupBy } from '../../../common/group-by.ts'
import { keeping, once } from '../../../common/once.ts'
import { textsAt } from '../../git/files/texts-at.ts'
import type { EntryDefinition } from '../../packs/contract.ts'
import { joinPath } from '../../packs/shared/http.ts'
import type { ChangedFile, Run } from '../reading/run.ts'
import { entryDefsOf, entryKey, type WholeDefinition, wholeDefinitions } from './definitions.ts'
import { fixedParts } from './entry-uses.ts'
import type { RoutePaths } from './mounts.ts'
import { codeBefore, type ProgramRoutes, programRoutes } from './programs.ts'

const METHODS = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE']

/** Whether an entry point existed at the base: in this file or, if it is a route, in any changed file. */
export type WasThere = (file: string, definition: WholeDefinition) => boolean

export function earlierEntries(run: Run, pathsOf: RoutePaths, now: ProgramRoutes): WasThere {
  const files = run.reviewed.filter(({ status }) => status !== 'added')
  const texts = once(() => textsAt(run.repo, run.commit, files.map(pathBefore)))
  const declaredIn = keeping((path): readonly EntryDefinition[] => {
    const file = run.reviewedAt.get(path)
    if (!file) return run.known(path, entryDefsOf)
    return run.findings.keep(`declared before ${path}`, () => {
      run.seeChange(path)
      // With file-based routes, the old path of a moved file determines the address.
      return entryDefsOf(texts().get(pathBefore(file)) ?? '', pathBefore(file))
    })
  })
  const placesIn = keeping(
    (path) => new Set(wholeDefinitions(path, declaredIn(path), pathsOf).map((definition) => placeOf(path, definition))),
  )
  const programs = once(() => {
    const all = programRoutes(run, codeBefore(run)).all()
    const left = new Set(now.all().map((route) => placeOf('', route)))
    return {
      places: new Set(all.map((route) => placeOf('', route))),
      replaced: groupBy(
        all.filter((route) => !left.has(placeOf('', route))),
        ({ field }) => unnamed(field),
      ),
    }
  })
  // A route may now accept other methods, too.
  const acceptsMore = ({ root, field }: WholeDefinition) =>
    !!programs()
      .replaced.get(unnamed(field))
      ?.some(
        (was) => [root, was.root].includes('ALL') || was.root.split('/').some((one) => root.split('/').includes(one)),
      )
  const changed = once(() => files.map(({ path }) => placesIn(path)))
  // An old route may have a longer path now: it was moved below a router, or the router's prefix was written out.
  const isMoved = (path: string, { api, root, field }: EntryDefinition, start = '') =>
    declaredIn(path).some((was) => {
      const earlier = joinPath(start, was.field)
      return (
        api === 'http' &&
        run.reviewedAt.get(path)?.status !== 'renamed' &&
        was.root === root &&
        fixedParts(earlier).length > 0 &&
        unnamed(field).endsWith(unnamed(earlier)) &&
        !run.known(path, entryDefsOf).some((is) => is.root === root && is.field === was.field)
      )
    })
  // The routers above a deleted file may be gone, too. Their paths often end with its name.
  const gone = files.filter(({ status }) => status === 'deleted').map(({ path }) => path)
  const wasDeleted = (definition: EntryDefinition) =>
    gone.some((path) => isMoved(path, definition) || isMoved(path, definition, basename(path).replace(/\W.*/, '')))
  // `if (req.method !== 'POST') return res.status(405).end()` restricts a route that accepted all methods.
  const acceptedOthers = (path: string, definition: EntryDefinition) =>
    definition.api === 'http' &&
    (definition.root === 'ALL' ? METHODS : ['ALL']).some((root) =>
      placesIn(path).has(placeOf(path, { ...definition, root })),
    )
  return (path, definition) => {
    const place = placeOf(path, definition)
    if (definition.isRun) return programs().places.has(place) || acceptsMore(definition)
    // Most entry points are still in the same file, so the others needn't be read.
    return (
      placesIn(path).has(place) ||
      acceptedOthers(path, definition) ||
      changed().some((places) => places.has(place)) ||
      isMoved(path, definition) ||
      wasDeleted(definition)
    )
  }
}

const pathBefore = ({ path, oldPath }: ChangedFile): string => oldPath ?? path

/** Identifies a route by its path, whatever its parameters are called, and any other entry point by its file and name. */
const placeOf = (file: string, definition: EntryDefinition): string =>
  definition.api === 'http' ? unnamed(entryKey(definition)) : `${file} ${entryKey(definition)}`

/** Returns a path without the names of its parameters. */
const unnamed = (path: string): string => path.replace(/:\w+\??/g, ':')
