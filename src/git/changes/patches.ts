import { join } from 'node:path'
import type { DiffFile } from '../../../common/records/diff.ts'
import { statsOf } from '../../base/files/file-state.ts'
import { withoutZeros } from '../files/zeros.ts'
import { gitSync, MAX_OUTPUT } from '../run/run-git.ts'
import { type Change, NAMING, parseChanges } from './change.ts'
import { parseNumstat } from './numstat.ts'
import { parseUnifiedDiff } from './unified-diff.ts'

/** A patch as git prints it, for a single file. It takes a fifth of the memory of the parsed lines. */
export interface PatchText {
  text: string
  /** The line counts of all files, if `text` is incomplete. */
  counts?: string
}

export interface Patch {
  file: DiffFile
  /** Ids before and after; missing if the content is the same. */
  blobs?: readonly [string, string]
  source: PatchText
}

interface PatchOptions {
  /** Whether `changes` contains all changed files. */
  isAll?: boolean
  /** Include lines of files that git treats as binary. */
  asText?: boolean
}

// `--ignore-submodules` overrides the branch's own setting, which could hide that a submodule uses another commit.
const EVERY_FILE = ['--no-ext-diff', '--no-textconv', '--ignore-submodules=untracked', '-M']
// The length of a command is limited.
const PATHS_AT_ONCE = 500
// Total size of the files. Their patches are usually smaller, and must fit into `MAX_OUTPUT`.
const BYTES_AT_ONCE = MAX_OUTPUT / 2

/** Throws git's error. */
export function readChanges(repo: string, revision: string): Change[] {
  const { changes } = parseChanges(gitSync(repo, ['diff', ...NAMING, ...EVERY_FILE, revision, '--']))
  // A file with a conflict has a second entry for its current state.
  return changes.filter(({ status }) => status !== 'U')
}

/** Yields the patches in git's order. Throws git's error. */
export function* readPatches(
  repo: string,
  revision: string,
  changes: readonly Change[],
  { isAll, asText }: PatchOptions = {},
): Generator<Patch> {
  const options = [...EVERY_FILE, ...(asText ? ['--text'] : []), revision, '--']
  const sized = changes.map((change) => ({ change, size: Number(statsOf(join(repo, change.path))?.size ?? 0) }))
  // Without paths, git doesn't have to match each file.
  if (isAll && sized.reduce((sum, { size }) => sum + size, 0) <= BYTES_AT_ONCE)
    yield* readGroup(repo, options, changes, [])
  else for (const group of groupsOf(sized)) yield* readGroup(repo, options, group)
}

function groupsOf(sized: readonly { change: Change; size: number }[]): Change[][] {
  const groups: Change[][] = []
  // Negative, so that even an empty file opens the first group.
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
  // File names may contain wildcards.
  const bytes = gitSync(repo, ['--literal-pathspecs', 'diff', '--no-color', '-U3', '--full-index', ...what], {
    output: 'bytes',
    isCut: true,
  })
  const isWhole = bytes.length < MAX_OUTPUT
  const patches = splitPatches(bytes)
  const isAsked = names.length === 0 || patches.every((patch) => isAmong(changes, headOf(patch).file))
  if (changes.length > 1 && !(isWhole && isAsked)) {
    const middle = Math.ceil(changes.length / 2)
    yield* readGroup(repo, options, changes.slice(0, middle))
    yield* readGroup(repo, options, changes.slice(middle))
    return
  }
  const counts = isWhole ? undefined : gitSync(repo, ['--literal-pathspecs', 'diff', '--numstat', '-z', ...what])
  for (const patch of patches) yield parsePatch({ text: textOf(patch), counts })
}

/** With only some of the files, git may detect other renames. */
const isAmong = (changes: readonly Change[], file: DiffFile): boolean =>
  changes.some(({ path, oldPath }) => path === file.path && oldPath === file.oldPath)

/** Marks a file as incomplete, and takes its line counts from `counts`. */
function cutShort(file: DiffFile, counts: string): DiffFile {
  const [added, removed] = (parseNumstat(counts).get(file.path) ?? '').split('\t').map(Number)
  return { ...file, added: added || file.added, removed: removed || file.removed, cut: true }
}

function splitPatches(output: Buffer): Buffer[] {
  const patches: Buffer[] = []
  for (let at = 0; at < output.length; ) {
    const end = output.indexOf('\ndiff --git ', at) + 1 || output.length
    patches.push(output.subarray(at, end))
    at = end
  }
  return patches
}

const textOf = (patch: Buffer): string => withoutZeros(patch.toString())

export function parsePatch(source: PatchText): Patch {
  const { text, counts } = source
  const head = text.slice(0, text.indexOf('\n@@') + 1 || undefined)
  const [, before, after] = /^index (\w+)\.\.(\w+)/m.exec(head) ?? []
  const file = parseUnifiedDiff(text)[0]!
  return {
    file: counts === undefined ? file : cutShort(file, counts),
    ...(before && after && { blobs: [before, after] as const }),
    source,
  }
}

const headOf = (patch: Buffer): Patch =>
  parsePatch({ text: textOf(patch.subarray(0, patch.indexOf('\n@@') + 1 || undefined)) })
