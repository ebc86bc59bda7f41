import type { DiffFile } from '../../common/records/diff.ts'
import { parseListing } from './listing.ts'
import { parseNumstat } from './numstat.ts'
import { git, gitStart } from './run-git.ts'
import { parseUnifiedDiff, ROOM_FOR_ALL, type Room } from './unified-diff.ts'

/** A changed file by its present name, and the one before if it was renamed. */
export type ChangedPath = Pick<DiffFile, 'path'> & Partial<Pick<DiffFile, 'oldPath'>>

export interface PatchOptions {
  /** These files alone. */
  only?: readonly ChangedPath[]
  /** Also where git takes a file for binary. */
  asText?: boolean
  room?: Room
}

// A branch can have git pass over submodules, and so hide which commit of theirs it uses.
const EVERY_FILE = ['--no-ext-diff', '--no-textconv', '--ignore-submodules=untracked', '-M']
// A command can take only so many.
const PATHS_AT_ONCE = 500

/** What changed in a worktree's tracked files since a revision; throws git's failure. */
export function readPatches(repo: string, revision: string, options: PatchOptions = {}): DiffFile[] {
  const { only, asText, room = { ...ROOM_FOR_ALL } } = options
  const inGroups = (files: readonly ChangedPath[], size: number) =>
    groupsOf(files, size).flatMap((group) => readPatches(repo, revision, { only: group, asText, room }))
  if (only && only.length > PATHS_AT_ONCE) return inGroups(only, PATHS_AT_ONCE)

  // A name may look like a pattern.
  const literally = only ? ['--literal-pathspecs'] : []
  const what = [...EVERY_FILE, ...(asText ? ['--text'] : []), revision, '--', ...(only ?? []).flatMap(namesOf)]
  const { text, isWhole } = gitStart(repo, [...literally, 'diff', '--no-color', '-U3', ...what])
  if (isWhole) return parseUnifiedDiff(text, room)
  const files = only ?? changedPaths(repo, revision)
  if (files.length > 1) return inGroups(files, Math.min(PATHS_AT_ONCE, Math.ceil(files.length / 2)))
  const counts = parseNumstat(git(repo, [...literally, 'diff', '--numstat', '-z', ...what]))
  return parseUnifiedDiff(text, room).map((file) => {
    const [added, removed] = (counts.get(file.path) ?? '').split('\t').map(Number)
    return { ...file, added: added || file.added, removed: removed || file.removed, cut: true }
  })
}

const namesOf = ({ path, oldPath }: ChangedPath): string[] => (oldPath && oldPath !== path ? [oldPath, path] : [path])

function changedPaths(repo: string, revision: string): ChangedPath[] {
  return parseNames(git(repo, ['diff', '--name-status', '-z', ...EVERY_FILE, revision, '--']))
}

/** Reads what `git diff --name-status -z` prints. */
function parseNames(text: string): ChangedPath[] {
  const fields = parseListing(text)
  const files: ChangedPath[] = []
  for (let at = 0; at < fields.length; at += 2) {
    const oldPath = fields[at]!.startsWith('R') ? fields[++at] : undefined
    files.push({ path: fields[at + 1]!, oldPath })
  }
  return files
}

function groupsOf<T>(items: readonly T[], size: number): T[][] {
  return Array.from({ length: Math.ceil(items.length / size) }, (_, nth) => items.slice(nth * size, (nth + 1) * size))
}
