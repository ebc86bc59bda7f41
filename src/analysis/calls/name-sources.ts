import { groupBy } from '../../../common/group-by.ts'
import { keeping, once, oncePer } from '../../../common/once.ts'
import { textHash } from '../../base/text-hash.ts'
import type { FileList } from '../../packs/contract.ts'
import { LANGUAGES, languageOf } from '../../packs/registry.ts'
import { memberName } from '../../packs/shared/member-name.ts'
import type { Run } from '../reading/run.ts'
import { methodsIn } from './classes.ts'
import { createKnowledge } from './index-knowledge.ts'
import { called, importsOf, namesIn } from './names-in-file.ts'

/** Removed files and names, for finding the code that still uses them. */
export interface Gone {
  /** The working files, plus deleted paths and the old paths of moved files. */
  filesWithGone: FileList
  /** By path: the names that the file declared at the base, but no longer does. */
  names: ReadonlyMap<string, ReadonlySet<string>>
}

/** Facts about many files on which a resolved name depends. */
export interface NameSources {
  /** Makes the current finding depend on a file's text, and on the files that its imports lead to. */
  see(path: string): void
  /** Makes the current finding depend on these files, but not on the text. */
  seeImported(path: string): void
  /** Makes the current finding depend on the names in all files, if the language's reader has an index of them. */
  seeIndex(path: string): void
  /** Whether a changed file declares this name. */
  isChanged(name: string): boolean
  /** Returns a changed class that extends or implements the type of `Type.method`, and has the method: `path#Class`. */
  heirOf(method: string): string | undefined
}

// They have different indexes.
const knowledgeNow = createKnowledge()
const knowledgeWithGone = createKnowledge()

export function nameSources(
  run: Pick<Run, 'known' | 'reviewed' | 'findings' | 'see'>,
  workingFiles: FileList,
  gone: Gone | undefined,
): NameSources {
  const { findings } = run
  const changed = once(
    () =>
      new Set(
        run.reviewed.flatMap(({ path, fns }) =>
          [...fns.map(called), ...run.known(path, namesIn).declared].map(memberName),
        ),
      ),
  )
  const isChanged = findings.source('changed name', (name) => changed().has(name), changed)
  const indexFor = findings.source('index', (id) => LANGUAGES.find((reader) => reader.id === id)?.index?.(workingFiles))
  const knowledge = gone ? knowledgeWithGone : knowledgeNow
  const knownTo = findings.source(
    `known names${gone ? ' with gone' : ''}`,
    // A missing file has no names.
    (path) => (workingFiles.has(path) ? knowledge(run, path, languageOf(path).index!(workingFiles)) : undefined),
    () => LANGUAGES.flatMap(({ index }) => index?.(workingFiles) ?? []),
  )
  const heirs = once(() =>
    groupBy(
      run.reviewed.flatMap(({ path }) =>
        run
          .known(path, namesIn)
          .types.flatMap(([name, type]) => (/^[A-Z]/.test(name) ? { path, name, type: memberName(type) } : [])),
      ),
      ({ type }) => type,
    ),
  )
  const heirOf = findings.source('heir', (method) => {
    const [type, own] = [method.slice(0, method.indexOf('.')), memberName(method)]
    const heir = heirs()
      .get(type)
      ?.find(({ path, name }) => run.known(path, methodsIn).some(([method, owner]) => method === own && owner === name))
    return heir && `${heir.path}#${heir.name}`
  })
  const leadsFrom = findings.source(
    `imports${gone ? ' with gone' : ''}`,
    (path) => whereImportsLead(path, run.known(path, importsOf), workingFiles),
    // The text of the file is a dependency of its own.
    () => [workingFiles],
  )
  const goneFrom = findings.source(
    'gone from',
    (path) => [...(gone?.names.get(path) ?? [])].join(),
    () => Array.from(gone?.names ?? [], ([path, names]) => [path, ...names].join()),
  )
  // Many findings depend on the same file.
  const seeImported = (path: string) => {
    if (languageOf(path).index) knownTo(path)
    else leadsFrom(path)
  }
  const sees = keeping((path) =>
    findings.once(() => {
      run.see(path)
      seeImported(path)
      if (gone) goneFrom(path)
    }),
  )
  return {
    see: (path) => sees(path)(),
    seeImported,
    seeIndex(path) {
      const { id, index } = languageOf(path)
      if (index) indexFor(id)
    },
    isChanged,
    heirOf,
  }
}

const leadsAmong = oncePer((_: FileList) => new Map<string, { imports: readonly string[]; files: string }>())

/** Returns a hash that identifies the files to which the imports of a file lead. */
function whereImportsLead(path: string, imports: readonly string[], among: FileList): string {
  const leads = leadsAmong(among)
  const last = leads.get(path)
  if (last?.imports === imports) return last.files
  const { resolve, resolveInherited } = languageOf(path)
  // `from . import orders` may import a module or a name of the package itself, so resolve both.
  const specifiers = new Set(imports.flatMap((specifier) => [specifier, ...(/^\.+/.exec(specifier) ?? [])]))
  const reached = Array.from(
    specifiers,
    (specifier) => `${resolve(path, specifier, among) ?? ''}:${resolveInherited?.(path, specifier, among) ?? ''}`,
  )
  // The paths themselves would take megabytes for each list of files.
  const files = textHash(reached.join())
  leads.set(path, { imports, files })
  return files
}
