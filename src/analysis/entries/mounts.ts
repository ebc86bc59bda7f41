import type { MountPrefix } from '../../packs/contract.ts'
import { appliesTo, languageOf, MOUNTS } from '../../packs/registry.ts'
import { joinPath } from '../../packs/shared/http.ts'
import { roleOf } from '../reading/roles.ts'
import { isSource, type Run } from '../reading/run.ts'
import { mayFit } from '../reading/search.ts'

const MOST_FILES = 200
const MOST_LEVELS = 6

/** The mounts in a text; some only mark a line as wiring, and have neither name nor module. */
export function mountsIn(text: string, path: string): MountPrefix[] {
  const { id } = languageOf(path)
  return MOUNTS.filter((rule) => appliesTo(rule, id)).flatMap((rule) => rule.find(text))
}

/** The path prefix under which each router file is mounted, outermost first. */
export function mountPrefixes(run: Run): ReadonlyMap<string, string> {
  const parents = new Map<string, { file: string; prefix: string }>()
  for (const file of new Set(mayFit(run, MOUNTS, MOST_FILES))) {
    // A test mounts a router where it likes.
    if (!isSource(file) || roleOf(file, run.config, '') === 'test') continue
    const mounts = run.known(file, mountsIn).filter(({ name, module }) => name || module)
    const { resolve, importedFrom } = languageOf(file)
    for (const { prefix, name = '', module } of mounts) {
      const child = module
        ? resolve(file, module, run.workingFiles)
        : importedFrom(file, run.textOf(file), name, run.workingFiles)
      if (child && child !== file && !parents.has(child)) parents.set(child, { file, prefix })
    }
  }
  return new Map(Array.from(parents.keys(), (file) => [file, fullPrefix(file, parents)]))
}

function fullPrefix(file: string, parents: ReadonlyMap<string, { file: string; prefix: string }>): string {
  const prefixes: string[] = []
  let parent = parents.get(file)
  while (parent && prefixes.length < MOST_LEVELS) {
    prefixes.unshift(parent.prefix)
    parent = parents.get(parent.file)
  }
  return joinPath(...prefixes)
}
