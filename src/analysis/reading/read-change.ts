import type { AnalysisProgress } from '../../../common/records/analysis.ts'
import type { Atlas } from '../../../common/records/atlas.ts'
import { readDiff } from '../../git/diff.ts'
import { listBaseFiles, listWorktree, readWorking } from '../../git/files.ts'
import { lookForHiddenText } from '../../git/hidden-text.ts'
import { knownFiles } from '../../git/known-files.ts'
import { commitOf, resolveBase } from '../../git/refs.ts'
import { ROOM_FOR_FILE } from '../../git/unified-diff.ts'
import { LANGUAGES } from '../../packs/registry.ts'
import { IGNORE } from '../../packs/shared/project.ts'
import { analyzeConfig } from './config.ts'
import { roleOf } from './roles.ts'
import { type ChangedFile, Edges, READER_GLOBS, type Run } from './run.ts'
import { keepingTexts, readSource } from './source-text.ts'

// In characters.
const MOST_KEPT = 64 * 1024 * 1024
const NOT_REVIEWED = new Set(['test', 'config', 'docs'])

interface ChangeOptions {
  base?: string
  atlas: Atlas | null
  onProgress?: (progress: AnalysisProgress) => void
}

/** Reads a worktree's change, and places each of its files. */
export function readChange(repo: string, { base: wanted, atlas, onProgress }: ChangeOptions): Run {
  const base = resolveBase(repo, wanted)
  const commit = commitOf(repo, base)
  const { all: workingFiles, untracked } = listWorktree(repo)
  // A binary file has nothing to read in it.
  const changed = readDiff(repo, commit, untracked).filter(({ path, binary }) => !binary && !IGNORE.test(path))
  lookForHiddenText(repo, workingFiles, READER_GLOBS)
  const config = analyzeConfig(repo, { paths: workingFiles, read: (path) => readSource(repo, path) })
  for (const reader of LANGUAGES) reader.prepare?.(repo)
  const report = (progress: AnalysisProgress) => onProgress?.(progress)

  const files = changed.map((file, at): ChangedFile => {
    const content = file.status === 'deleted' || file.cut ? '' : readWorking(repo, file.path, ROOM_FOR_FILE.chars)
    report({ step: 0, done: at + 1, total: changed.length })
    return { ...file, content, layer: roleOf(file.path, config, content), ops: [], fns: [] }
  })
  const reviewed = files.filter(({ layer }) => !NOT_REVIEWED.has(layer))

  // Git lists a deleted file until its deletion is staged.
  const deleted = new Set(files.flatMap(({ path, status }) => (status === 'deleted' ? path : [])))
  const textOf = keepingTexts(repo, new Map(files.map(({ path, content }) => [path, content])), MOST_KEPT)
  return {
    repo,
    base,
    commit,
    config,
    atlas,
    rules: atlas?.rules ?? [],
    files,
    reviewed,
    reviewedAt: new Map(reviewed.map((file) => [file.path, file])),
    workingFiles: new Set(workingFiles.filter((path) => !deleted.has(path))),
    baseFiles: listBaseFiles(repo, commit),
    nodes: new Map(),
    edges: new Edges(),
    known: knownFiles(repo, READER_GLOBS, { readText: textOf, changed: new Set(files.map(({ path }) => path)) }),
    textOf,
    report,
  }
}
