import { createHash } from 'node:crypto'
import { basename, join } from 'node:path'
import type { AnalysisProgress } from '../../../common/records/analysis.ts'
import type { Atlas } from '../../../common/records/atlas.ts'
import type { DiffFile } from '../../../common/records/diff.ts'
import { detachedText } from '../../base/detached.ts'
import { statsOf } from '../../base/files/file-state.ts'
import { readDiff } from '../../git/changes/diff.ts'
import { identityOf } from '../../git/changes/known-patches.ts'
import { fitted, ROOM_FOR_FILE, roomOf, textOf } from '../../git/changes/unified-diff.ts'
import { lookForHiddenText } from '../../git/files/hidden-text.ts'
import { type KnownStatus, type Staged, stagedBeside } from '../../git/files/index-listing.ts'
import { knownFiles, type ReadFile } from '../../git/files/known-files.ts'
import { blobText } from '../../git/files/texts-at.ts'
import { listBaseFiles, treeAt } from '../../git/files/tree.ts'
import { listWorktree, readWorking, workingReader } from '../../git/files/working-files.ts'
import { withoutZeros } from '../../git/files/zeros.ts'
import { commitOf, resolveBase } from '../../git/history/refs.ts'
import { LANGUAGES } from '../../packs/registry.ts'
import { fileListOf } from '../../packs/shared/file-lists.ts'
import { IGNORE, isBuildScript } from '../../packs/shared/project.ts'
import { compileConfig, loadConfig } from '../rules/config.ts'
import { linesOn } from '../text/edits.ts'
import { READER_GLOBS } from '../text/source-files.ts'
import { keepingTexts, readSource } from '../text/source-text.ts'
import { buildOutput } from './build-output.ts'
import { Findings } from './findings.ts'
import { Edges } from './map.ts'
import { layerOf, roleOf } from './roles.ts'
import { type ChangedFile, type Run, textIdentity } from './run.ts'

// In characters.
const MOST_KEPT = 64 * 1024 * 1024
/** In a build, this file name contains a hash of the code, so an analysis from another version isn't reused. */
const READER = basename(import.meta.url)
/** Limits the diffs of files that are only listed: a rewritten lock file can be larger than the whole analysis. */
const ROOM_FOR_UNREAD = { lines: 5000, chars: 512 * 1024 }
const NOT_REVIEWED = new Set(['test', 'config', 'docs'])

interface ChangeOptions {
  base?: string
  status?: KnownStatus
  atlas: Atlas | null
  onProgress?: (progress: AnalysisProgress) => void
}

/** Reads the change of a worktree, and assigns a layer to each file. */
export function readChange(repo: string, { base: wanted, status, atlas, onProgress }: ChangeOptions): Run {
  const since = status?.readAt ?? Date.now()
  const base = resolveBase(repo, wanted)
  const commit = commitOf(repo, base)
  const { all: listed, untracked } = listWorktree(repo, status)
  const outputs = buildOutput(listed, untracked, workingReader(repo))
  const unlisted = Object.fromEntries(Array.from(outputs, ([folder, paths]) => [folder, paths.length]))
  const diff = readDiff(repo, commit, untracked, new Set([...outputs.values()].flat()))
  // The diff of a truncated file doesn't show every edit. Read the times now, since `sign` may be called after the next one.
  const times = diff.flatMap(({ path, cut }) => (cut ? String(statsOf(join(repo, path))?.ctimeNs) : []))
  const isRead = (file: DiffFile) =>
    !file.binary &&
    (!IGNORE.test(file.path) || isBuildScript(file.path, () => readWorking(repo, file.path) || textOf(file)))
  const changed = diff.filter(isRead)
  const isChanged = new Set(changed)
  lookForHiddenText(repo, listed, READER_GLOBS)
  const profile = loadConfig(repo, { paths: listed, read: (path) => readSource(repo, path) })
  const config = compileConfig(profile)
  const report = (progress: AnalysisProgress) => onProgress?.(progress)

  const texts = new Map<string, string>()
  const blobAt = committedBlobs(repo, commit, diff, stagedBeside(untracked))
  const readText = keepingTexts(repo, texts, { room: MOST_KEPT, blobAt, since })
  const readFile = knownFiles(repo, READER_GLOBS, { readText, blobAt })
  // Treat deleted and truncated files as empty, whatever is at their paths now.
  const unread = new Set(changed.flatMap(({ path, status, cut }) => (status === 'deleted' || cut ? path : [])))
  const read: ReadFile = (path, reading) => (unread.has(path) ? reading('', path) : readFile(path, reading))
  // Other files may use the names in a truncated one.
  const readWhole = knownFiles(repo, READER_GLOBS, { blobAt: () => undefined })
  for (const reader of LANGUAGES)
    reader.prepare?.(repo, (path, reading) => (unread.has(path) ? readWhole : readFile)(path, reading))
  const contentOf = (path: string) => {
    const blob = blobAt(path)
    const text = blob && blobText(repo, path, blob)
    return text === undefined ? readWorking(repo, path, ROOM_FOR_FILE.chars) : withoutZeros(text)
  }
  const files = changed.map((file, at): ChangedFile => {
    // Results are cached for the state in which a file is first requested, so do that before reading its text.
    read(file.path, textIdentity)
    const content = unread.has(file.path) ? '' : contentOf(file.path)
    texts.set(file.path, content)
    report({ step: 0, done: at + 1, total: changed.length })
    const removed = file.status === 'deleted' ? file.hunks.flatMap(({ lines }) => linesOn(lines, '-')).join('\n') : ''
    const layer = removed ? roleOf(file.path, config, removed) : layerOf({ config, known: read }, file.path)
    return { ...file, content, layer, ops: [], fns: [] }
  })
  const reviewed = files.filter(({ layer }) => !NOT_REVIEWED.has(layer))

  // Git lists a deleted file until its deletion is staged.
  const deleted = new Set(files.flatMap(({ path, status }) => (status === 'deleted' ? path : [])))
  const workingFiles = fileListOf(
    listed.filter((path) => !deleted.has(path)),
    workingReader(repo),
  )
  const findings = new Findings()
  // When a changed file is read again, `textIdentity` returns a new object, which invalidates the dependent findings.
  const seeText = findings.source('text', (path) => (workingFiles.has(path) ? read(path, textIdentity) : undefined))
  // The texts of all other files can only change together with the base, the list of changed files or their blobs.
  const seeOther = findings.source('other text', blobAt, () => [
    commit,
    ...diff.flatMap(({ path, oldPath }) => [path, oldPath ?? path, blobAt(path) ?? '']),
  ])
  const see = (path: string) => {
    // Otherwise, nothing would depend on it.
    if (findings.isOpen) (blobAt(path) ? seeOther : seeText)(path)
  }
  const changes = new Map(files.map(({ path, hunks, untracked }) => [path, untracked || identityOf(hunks)]))
  const change = findings.source('change', (path) => changes.get(path))
  return {
    repo,
    base,
    commit,
    config,
    atlas,
    rules: atlas?.rules ?? [],
    files,
    unread: shortened(diff.filter((file) => !isChanged.has(file))),
    unlisted,
    reviewed,
    reviewedAt: new Map(reviewed.map((file) => [file.path, file])),
    workingFiles,
    baseFiles: listBaseFiles(repo, commit),
    nodes: new Map(),
    edges: new Edges(),
    known(path, reading) {
      see(path)
      return read(path, reading)
    },
    findings,
    see,
    seeChange(path) {
      see(path)
      change(path)
    },
    textOf(path) {
      see(path)
      return readText(path)
    },
    report,
    sign: () =>
      createHash('sha1')
        .update(JSON.stringify([READER, repo, base, commit, profile, atlas, diff, times, unlisted]))
        .digest('hex'),
  }
}

/** Removes lines that don't fit into `ROOM_FOR_UNREAD`, from the longest files only. A lock file must not hide the others. */
function shortened(files: readonly DiffFile[]): DiffFile[] {
  const room = { ...ROOM_FOR_UNREAD }
  const shortestFirst = [...files].sort((a, b) => roomOf(a).chars - roomOf(b).chars)
  const results = new Map(shortestFirst.map((file) => [file, fitted(file, room)]))
  return files.map((file) => results.get(file)!)
}

/** Returns a function for the blob ids of files without uncommitted edits. `staged` is the content of git's index. */
function committedBlobs(
  repo: string,
  commit: string,
  diff: readonly DiffFile[],
  staged: readonly Staged[] = [],
): (path: string) => string | undefined {
  const tree = treeAt(repo, commit)
  const changed = new Map(diff.flatMap(({ path, oldPath }) => [path, oldPath ?? path].map((each) => [each, ''])))
  // Findings keep these ids, and must not keep the whole listing.
  for (const { path, mode, blob, isChanged } of staged)
    if (!isChanged && changed.has(path) && mode.startsWith('100')) changed.set(path, detachedText(blob))
  return (path) => (changed.get(path) ?? (tree?.links.has(path) ? undefined : tree?.get(path))) || undefined
}
