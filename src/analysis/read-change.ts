import type { AnalysisProgress } from '../../common/records/analysis.ts'
import type { Atlas } from '../../common/records/atlas.ts'
import { readDiff } from '../git/diff.ts'
import { listBaseFiles, listWorkingFiles, readWorking } from '../git/files.ts'
import { knownFiles } from '../git/known-files.ts'
import { resolveBase } from '../git/refs.ts'
import { LANGUAGES } from '../packs/registry.ts'
import { IGNORE } from '../packs/shared/project.ts'
import { analyzeConfig } from './config.ts'
import { roleOf } from './roles.ts'
import { type ChangedFile, Edges, READER_GLOBS, type Run } from './run.ts'

const NOT_REVIEWED = new Set(['test', 'config', 'docs'])

interface ChangeOptions {
  base?: string
  atlas: Atlas | null
  onProgress?: (progress: AnalysisProgress) => void
}

/** Reads a worktree's change, and places each of its files. */
export function readChange(repo: string, { base: wanted, atlas, onProgress }: ChangeOptions): Run {
  const base = resolveBase(repo, wanted)
  const config = analyzeConfig(repo)
  for (const reader of LANGUAGES) reader.prepare?.(repo)
  const report = (progress: AnalysisProgress) => onProgress?.(progress)

  // A binary file has nothing to read in it.
  const changed = readDiff(repo, base).filter(({ path, binary }) => !binary && !IGNORE.test(path))
  const files = changed.map((file, at): ChangedFile => {
    const content = file.status === 'deleted' ? '' : readWorking(repo, file.path)
    report({ step: 0, done: at + 1, total: changed.length })
    return { ...file, content, layer: roleOf(file.path, config, content), ops: [], fns: [] }
  })
  const reviewed = files.filter(({ layer }) => !NOT_REVIEWED.has(layer))

  const texts = new Map(files.map(({ path, content }) => [path, content]))
  const textOf = (path: string) => texts.get(path) ?? readWorking(repo, path)
  return {
    repo,
    base,
    config,
    atlas,
    rules: atlas?.rules ?? [],
    files,
    reviewed,
    reviewedAt: new Map(reviewed.map((file) => [file.path, file])),
    workingFiles: new Set(listWorkingFiles(repo)),
    baseFiles: listBaseFiles(repo, base),
    nodes: new Map(),
    edges: new Edges(),
    known: knownFiles(repo, READER_GLOBS, textOf),
    textOf,
    report,
  }
}
