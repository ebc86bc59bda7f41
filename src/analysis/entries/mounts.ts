import { dirname } from 'node:path/posix'
import type { EntryDefinition, MountPrefix } from '../../packs/contract.ts'
import { appliesTo, languageOf, MOUNTS } from '../../packs/registry.ts'
import { joinPath } from '../../packs/shared/http.ts'
import { roleOf } from '../reading/roles.ts'
import { isSource, type Run } from '../reading/run.ts'
import { mayFit } from '../reading/search.ts'

const MOST_FILES = 200
const MOST_LEVELS = 6

/** The path by which clients call a route that a file declares. */
export type RoutePath = (file: string, route: Pick<EntryDefinition, 'field' | 'on'>) => string

/** A router, or a function given one, of a file; without a name it is whichever the file has. */
interface Router {
  file: string
  name?: string
}

/** Where a router is mounted. */
interface Mount extends Router {
  prefix: string
}

/** The mounts in a text; some only mark a line as wiring, and have neither name nor module. */
export function mountsIn(text: string, path: string): MountPrefix[] {
  const { id } = languageOf(path)
  return MOUNTS.filter((rule) => appliesTo(rule, id)).flatMap((rule) => rule.find(text))
}

/** Reads where routers are mounted, and tells with that the whole path of any route. */
export function routePaths(run: Run): RoutePath {
  const mounts = new Map<string, Mount>()
  const programs = new Map<string, string>()
  for (const file of new Set(mayFit(run, MOUNTS, MOST_FILES))) {
    // A test mounts a router where it likes.
    if (!isSource(file) || roleOf(file, run.config, '') === 'test') continue
    for (const mount of run.known(file, mountsIn)) {
      const { prefix, on } = mount
      if (mount.everywhere) programs.set(dirname(file), prefix)
      const router = mounted(run, file, mount)
      if (!router || router.file === file) continue
      for (const key of [keyOf(router), router.file])
        if (!mounts.has(key)) mounts.set(key, { file, prefix, ...(on && { name: on }) })
    }
  }

  const above = (router: Router, levels = MOST_LEVELS): string => {
    const mount = levels > 0 ? (mounts.get(keyOf(router)) ?? mounts.get(router.file)) : undefined
    return mount ? joinPath(above(mount, levels - 1), mount.prefix) : ''
  }
  const ofProgram = (file: string) => {
    for (let folder = dirname(file); ; folder = dirname(folder)) {
      const prefix = programs.get(folder)
      if (prefix !== undefined || folder === '.') return prefix ?? ''
    }
  }
  return (file, { field, on: name }) => joinPath(ofProgram(file), above({ file, ...(name && { name }) }), field)
}

const keyOf = ({ file, name = '' }: Router): string => `${file}#${name}`

/** The router that a mount puts under its prefix. */
function mounted(run: Run, path: string, { name, module, member }: MountPrefix): Router | undefined {
  const { resolve, namedImports, definitionOf, importedFrom } = languageOf(path)
  const named = (file: string | undefined): Router | undefined =>
    file ? { file, ...(member && { name: member }) } : undefined
  if (module) return named(resolve(path, module, run.workingFiles))
  if (!name) return undefined
  const text = run.textOf(path)
  const found = definitionOf
    ? definitionOf(path, text, name, run.workingFiles)
    : namedImports(path, text, run.workingFiles).get(name)
  return found ? { file: found.file, name: found.fn } : named(importedFrom(path, text, name, run.workingFiles))
}
