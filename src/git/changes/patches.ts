import { join } from 'node:path'
import type { DiffFile } from '../../../common/records/diff.ts'
import { statsOf } from '../../base/files/file-state.ts'
import { withoutZeros } from '../files/zeros.ts'
import { gitSync, gitSyncTruncated, MAX_OUTPUT } from '../run/run-git.ts'
import { type Change, NAMING, parseChanges } from './change.ts'
import { parseNumstat } from './numstat.ts'
import { parseUnifiedDiff } from './unified-diff.ts'

/** What git writes of one changed file. */
export interface Patch {
  file: DiffFile
  /** The ids of its blobs, before and after; absent when its content is the same. */
  blobs?: readonly [string, string]
}

interface PatchOptions {
  /** Whether these are all files that changed. */
  isAll?: boolean
  /** Also where git takes a file for binary. */
  asText?: boolean
}

// A branch can have git pass over submodules, and so hide which commit of theirs it uses.
const EVERY_FILE = ['--no-ext-diff', '--no-textconv', '--ignore-submodules=untracked', '-M']
// A command can take only so many.
const PATHS_AT_ONCE = 500
// Of the files as they are now. What git writes of them is mostly less, and has to fit into what we take.
const BYTES_AT_ONCE = MAX_OUTPUT / 2

/** The tracked files of a worktree that changed since a revision; throws git's failure. */
export function readChanges(repo: string, revision: string): Change[] {
  const { changes } = parseChanges(gitSync(repo, ['diff', ...NAMING, ...EVERY_FILE, revision, '--']))
  // One in conflict is named again for how it stands now.
  return changes.filter(({ status }) => status !== 'U')
}

/** What changed in these files of a worktree since a revision, in git's order; throws git's failure. */
export function* readPatches(
  repo: string,
  revision: string,
  changes: readonly Change[],
  { isAll, asText }: PatchOptions = {},
): Generator<Patch> {
  const options = [...EVERY_FILE, ...(asText ? ['--text'] : []), revision, '--']
  const sized = changes.map((change) => ({ change, size: Number(statsOf(join(repo, change.path))?.size ?? 0) }))
  // Without names git needn't look for each of its files among them.
  if (isAll && sized.reduce((sum, { size }) => sum + size, 0) <= BYTES_AT_ONCE)
    yield* readGroup(repo, options, changes, [])
  else for (const group of groupsOf(sized)) yield* readGroup(repo, options, group)
}

function groupsOf(sized: readonly { change: Change; size: number }[]): Change[][] {
  const groups: Change[][] = []
  // An empty or deleted file opens the first group too.
  let left = -1
  for (const { change, size } of sized) {
    left -= size
    if (left < 0 || groups.at(-1)?.length === PATHS_AT_ONCE) {
      groups.push([])
      left = BYTES_AT_ONCE - size
    }
    groups.at(-1)!.push(change)
  }
  return groups
}

function* readGroup(
  repo: string,
  options: readonly string[],
  changes: readonly Change[],
  names = changes.flatMap(({ path, oldPath }) => (path === oldPath ? [path] : [oldPath, path])),
): Generator<Patch> {
  const what = [...options, ...names]
  // A name may look like a pattern.
  const { bytes, isWhole } = gitSyncTruncated(repo, [
    '--literal-pathspecs',
    'diff',
    '--no-color',
    '-U3',
    '--full-index',
    ...what,
  ])
  const patches = splitPatches(bytes)
  const isAsked = names.length === 0 || patches.every((patch) => isAmong(changes, headOf(patch).file))
  if (changes.length > 1 && !(isWhole && isAsked)) {
    const middle = Math.ceil(changes.length / 2)
    yield* readGroup(repo, options, changes.slice(0, middle))
    yield* readGroup(repo, options, changes.slice(middle))
    return
  }
  const counts = isWhole ? undefined : gitSync(repo, ['--literal-pathspecs', 'diff', '--numstat', '-z', ...what])
  for (const patch of patches) yield counts === undefined ? parsePatch(patch) : cutShort(parsePatch(patch), counts)
}

/** Of some files alone, git may take others for renamed than it does of all. */
const isAmong = (changes: readonly Change[], file: DiffFile): boolean =>
  changes.some(({ path, oldPath }) => path === file.path && oldPath === file.oldPath)

/** Git wrote more of it than we take; `counts` tell of all. */
function cutShort({ file, blobs }: Patch, counts: string): Patch {
  const [added, removed] = (parseNumstat(counts).get(file.path) ?? '').split('\t').map(Number)
  return { file: { ...file, added: added || file.added, removed: removed || file.removed, cut: true }, blobs }
}

/** Gives each file's part of what git printed. */
function splitPatches(output: Buffer): Buffer[] {
  const patches: Buffer[] = []
  for (let at = 0; at < output.length; ) {
    const end = output.indexOf('\ndiff --git ', at) + 1 || output.length
    patches.push(output.subarray(at, end))
    at = end
  }
  return patches
}

function parsePatch(patch: Buffer): Patch {
  const text = withoutZeros(patch.toString())
  const head = text.slice(0, text.indexOf('\n@@') + 1 || undefined)
  const [, before, after] = /^index (\w+)\.\.(\w+)/m.exec(head) ?? []
  const [file] = parseUnifiedDiff(text)
  return { file: file!, ...(before && after && { blobs: [before, after] as const }) }
}

/** A file's patch without its hunks. */
const headOf = (patch: Buffer): Patch => parsePatch(patch.subarray(0, patch.indexOf('\n@@') + 1 || undefined))
