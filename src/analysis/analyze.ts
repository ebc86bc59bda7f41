import { basename } from 'node:path'
import type { Analysis, AnalysisFile, AnalysisProgress, AnalysisSummary } from '../../common/records/analysis.ts'
import type { Atlas } from '../../common/records/atlas.ts'
import type { DiffFile } from '../../common/records/diff.ts'
import { readDiff } from '../git/diff.ts'
import { resolveBase } from '../git/refs.ts'

export interface AnalyzeOptions {
  /** A commit or ref; by default where the change's branch left the main one. */
  base?: string
  /** What is known of the whole repository. */
  atlas?: Atlas
  onProgress?: (progress: AnalysisProgress) => void
}

/** The review model of a worktree's change. It starts git many times and waits for it: call it off the event loop. */
export function analyze(repo: string, options: AnalyzeOptions = {}): Analysis {
  const base = resolveBase(repo, options.base)
  // A binary file has nothing to read in it.
  const files = readDiff(repo, base)
    .filter((file) => !file.binary)
    .map(analysisFile)
  return {
    repo: basename(repo),
    repoPath: repo,
    base,
    head: 'working tree',
    generatedAt: new Date().toISOString(),
    summary: summaryOf(files),
    nodes: [],
    edges: [],
    ops: [],
    viaServices: [],
    entries: [],
    patterns: [],
    impacted: [],
    files,
    agentCommand: null,
    storyline: { entries: [], tiers: {} },
  }
}

function analysisFile({ path, oldPath, status, added, removed, hunks }: DiffFile): AnalysisFile {
  return {
    path,
    ...(status === 'renamed' && oldPath ? { oldPath } : {}),
    status,
    layer: 'other',
    added,
    removed,
    hunks,
  }
}

function summaryOf(files: readonly AnalysisFile[]): AnalysisSummary {
  const sum = (count: (file: AnalysisFile) => number) => files.reduce((total, file) => total + count(file), 0)
  return {
    filesChanged: files.length,
    linesAdded: sum((file) => file.added),
    linesRemoved: sum((file) => file.removed),
    entryPoints: 0,
    mutations: 0,
    writes: 0,
    tablesWritten: 0,
    external: 0,
    newPatterns: 0,
    violations: 0,
    toCheck: 0,
    rarePatterns: 0,
    viaServices: 0,
    indirectWrites: 0,
    impacted: 0,
    tests: 0,
  }
}
