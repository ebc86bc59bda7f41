import { sameItems } from '../../../common/same-items.ts'
import type { FileList } from '../contract.ts'

type ReadFile = (path: string) => string

/** A list with those of its files that say where imports lead, as they were when somebody asked. */
interface Known {
  paths: readonly string[]
  files: FileList
  settings: Map<string, string>
  read: ReadFile
}

// In all lists together.
const MOST_PATHS = 100_000
// The latest used stand last.
const lists: Known[] = []
const byList = new WeakMap<FileList, Known>()

/**
 * The list of a worktree's files: the one that another analysis had, in this worktree or another, when the paths are the same
 * and every setting that was read on the way to an imported file says the same. All that was found by it still holds.
 */
export function fileListOf(paths: readonly string[], read: ReadFile): FileList {
  const at = lists.findIndex(
    (known) => sameItems(known.paths, paths) && [...known.settings].every(([path, text]) => read(path) === text),
  )
  const found = lists.splice(at, at === -1 ? 0 : 1)[0] ?? { paths, files: new Set(paths), settings: new Map(), read }
  // What nobody has asked for yet is read here.
  found.read = read
  byList.set(found.files, found)
  lists.push(found)
  let size = lists.reduce((sum, known) => sum + known.paths.length, 0)
  while (size > MOST_PATHS && lists.length > 2) size -= lists.shift()!.paths.length
  return found.files
}

/** Reads the files that say where imports among these files lead; undefined for a list that nobody remembers. */
export function settingsIn(files: FileList): ReadFile | undefined {
  const known = byList.get(files)
  return (
    known &&
    ((path) => {
      const text = known.settings.get(path) ?? known.read(path)
      known.settings.set(path, text)
      return text
    })
  )
}
