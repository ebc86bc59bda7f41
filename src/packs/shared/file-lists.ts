import { sameItems } from '../../../common/same-items.ts'
import type { FileList } from '../contract.ts'

type ReadFile = (path: string) => string

/** Settings are only read when an import needs them, so lists of both versions must not be the same object. */
type Version = 'now' | 'before'

/** `settings` has the texts of files that determine where imports lead. */
interface Known {
  version: Version
  paths: readonly string[]
  files: FileList
  settings: Map<string, string>
  /** Weak, because it may keep a whole analysis in memory. The analysis that uses the list ends before it is collected. */
  read: WeakRef<ReadFile>
}

// For all lists together.
const MOST_PATHS = 100_000
// The most recently used one is last.
const lists: Known[] = []
const byList = new WeakMap<FileList, Known>()

/**
 * Returns the list of an earlier analysis, even of another worktree, if the paths and the settings for imports are the
 * same. Everything cached for that list is still valid then.
 */
export function fileListOf(paths: readonly string[], read: ReadFile, version: Version = 'now'): FileList {
  const at = lists.findIndex(
    (known) =>
      known.version === version &&
      sameItems(known.paths, paths) &&
      [...known.settings].every(([path, text]) => read(path) === text),
  )
  // Further settings are read from this worktree.
  const latest = new WeakRef(read)
  const found = lists.splice(at, at === -1 ? 0 : 1)[0] ?? {
    version,
    paths,
    files: new Set(paths),
    settings: new Map(),
    read: latest,
  }
  found.read = latest
  byList.set(found.files, found)
  lists.push(found)
  let size = lists.reduce((sum, known) => sum + known.paths.length, 0)
  while (size > MOST_PATHS && lists.length > 2) size -= lists.shift()!.paths.length
  return found.files
}

/** Returns a function that reads settings for imports; undefined if the list isn't from `fileListOf`. */
export function settingsIn(files: FileList): ReadFile | undefined {
  const known = byList.get(files)
  return (
    known &&
    ((path) => {
      const text = known.settings.get(path) ?? known.read.deref()?.(path) ?? ''
      known.settings.set(path, text)
      return text
    })
  )
}
