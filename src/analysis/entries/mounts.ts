import { dirname, join } from 'node:path/posix'
import { type EntryDefinition, type MountPrefix, quoted } from '../../packs/contract.ts'
import { appliesTo, languageOf, MOUNTS } from '../../packs/registry.ts'
import { joinPath } from '../../packs/shared/http.ts'
import { namesOf } from '../calls/names.ts'
import { roleOf } from '../reading/roles.ts'
import { isSource, READER_GLOBS, type Run } from '../reading/run.ts'
import { mayFit, mayHold } from '../reading/search.ts'

const MOST_FILES = 200
const MOST_LEVELS = 6

/** The path by which clients call a route that a file declares. */
export type RoutePath = (file: string, route: Pick<EntryDefinition, 'field' | 'on' | 'version'>) => string

/** A router, or a function given one, of a file; without a name it is whichever the file has. */
interface Router {
  file: string
  name?: string
}

/** Where a router is mounted. */
interface Mount extends Router {
  prefix: string
}

/** What the paths of all routes of a program begin with. */
type Program = NonNullable<MountPrefix['everywhere']> & { prefix: string }

/** The mounts in a text; some only mark a line as wiring, and have neither name nor module. */
export function mountsIn(text: string, path: string): MountPrefix[] {
  const { id } = languageOf(path)
  return MOUNTS.filter((rule) => appliesTo(rule, id)).flatMap((rule) => rule.find(text))
}

/** Reads where routers are mounted, and tells with that the whole path of any route; `declared` has those of a file. */
export function routePaths(run: Run, declared: (file: string) => readonly Pick<EntryDefinition, 'on'>[]): RoutePath {
  const mounts = new Map<string, Mount>()
  const own = new Map<string, string>()
  const programs = new Map<string, Program>()
  for (const file of new Set(mayFit(run, MOUNTS, MOST_FILES))) {
    // A test mounts a router where it likes.
    if (!isSource(file) || roleOf(file, run.config, '') === 'test') continue
    for (const mount of run.known(file, mountsIn)) {
      const { on, everywhere, name, module, folder } = mount
      if (folder !== undefined) {
        const root = join(dirname(file), folder)
        for (const path of run.workingFiles)
          if (path.startsWith(`${root}/`) && !mounts.has(path))
            mounts.set(path, { file, prefix: joinPath(mount.prefix, dirname(path).slice(root.length)) })
        continue
      }
      const isOwn = on !== undefined && name === undefined && module === undefined
      const router = mounted(run, file, mount)
      if (!everywhere && !isOwn && !router) continue
      const prefix = joinPath(mount.setting ? pathOfSetting(run, mount.setting) : '', mount.prefix)
      if (everywhere) programs.set(dirname(file), { ...everywhere, prefix })
      if (isOwn) own.set(keyOf({ file, name: on }), prefix)
      if (!router) continue
      // Where a file gives its only router, or one that isn't named in it, that stands for all of its routes.
      const isOne = router.file === file || declared(router.file).some((route) => route.on === router.name)
      for (const key of isOne ? [keyOf(router)] : [keyOf(router), router.file])
        if (!mounts.has(key)) mounts.set(key, { file, prefix, ...(on && { name: on }) })
    }
  }

  const above = (router: Router, below: readonly Mount[] = []): string => {
    const mount = mounts.get(keyOf(router)) ?? mounts.get(router.file)
    const known = mount && below.length < MOST_LEVELS && !below.includes(mount)
    return joinPath(known ? joinPath(above(mount, [...below, mount]), mount.prefix) : '', own.get(keyOf(router)) ?? '')
  }
  const programOf = (file: string): Program | undefined => {
    for (let folder = dirname(file); ; folder = dirname(folder)) {
      const program = programs.get(folder)
      if (program || folder === '.') return program
    }
  }
  return (file, { field, on: name, version }) => {
    const path = joinPath(above({ file, ...(name && { name }) }), field)
    const program = programOf(file)
    if (!program) return path
    const { prefix, except = [], version: sign, defaultVersion = '' } = program
    const own = version ?? defaultVersion
    return joinPath(except.includes(path) ? '' : prefix, own && sign !== undefined ? sign + own : '', path)
  }
}

const keyOf = ({ file, name = '' }: Router): string => `${file}#${name}`

/** The router that a mount puts under its prefix. */
function mounted(run: Run, path: string, { name, module, member, on }: MountPrefix): Router | undefined {
  const { resolve, namedImports, definitionOf, importedFrom } = languageOf(path)
  // Other files may only pass it on.
  const given = (file: string, fn = 'default'): Router => {
    const found = namesOf(run).origin({ file, fn })
    return found ? { file: found.file, name: found.fn } : { file, name: fn }
  }
  if (module) {
    const file = resolve(path, module, run.workingFiles)
    return file ? given(file, member) : undefined
  }
  if (!name) return undefined
  const text = run.textOf(path)
  if (definitionOf) {
    const found = definitionOf(path, text, name, run.workingFiles)
    // Its pack knows where a file mounts its own routers.
    return found && found.file !== path ? { file: found.file, name: found.fn } : undefined
  }
  const found = namedImports(path, text, run.workingFiles).get(name)
  if (found) return given(found.file, found.fn)
  const file = importedFrom(path, text, name, run.workingFiles)
  if (file) return given(file, member)
  return name === on ? undefined : { file: path, name }
}

/** The path that a setting holds, when only one is written for its name. */
function pathOfSetting(run: Run, setting: string): string {
  const written = new RegExp(`(?<![\\w.])${quoted(setting)}['"]?\\s*(?::[^=\\n]*=|[:=])([^\\n]*)`, 'g')
  const values = mayHold(run, { patterns: [setting], as: 'words', globs: READER_GLOBS }, MOST_FILES).flatMap((path) =>
    Array.from(
      run.textOf(path).matchAll(written),
      ([, value = '']) => /['"`](\/?[\w./-]+)['"`]/.exec(value)?.[1] ?? [],
    ).flat(),
  )
  const paths = new Set(values.filter((value) => value.startsWith('/')))
  const [only = '', ...others] = paths.size > 0 ? paths : new Set(values)
  return others.length > 0 ? '' : only
}
