import { basename } from 'node:path'
import type { Analysis, AnalysisFile, AnalysisProgress } from '../../common/records/analysis.ts'
import type { Atlas } from '../../common/records/atlas.ts'
import type { DiffFile } from '../../common/records/diff.ts'
import type { KnownStatus } from '../git/files/index-listing.ts'
import { repoRoot } from '../git/worktree/repo-root.ts'
import { scan } from './atlas/scan.ts'
import { linkFiles } from './calls/links.ts'
import { findEffects } from './effects/effects.ts'
import { followServices, serviceRegistry } from './effects/services.ts'
import { addSinks } from './effects/sinks.ts'
import { tableNames } from './effects/tables.ts'
import { addCallers, addEntries } from './entries/callers.ts'
import { findEntries } from './entries/entries.ts'
import { isWiring } from './entries/wiring.ts'
import { checkPatterns } from './habits/patterns.ts'
import { findImpacted } from './impact/impact.ts'
import { inStoryOrder, setColumns, tellApart } from './layout.ts'
import { generatedOutputs } from './reading/generated-outputs.ts'
import { readChange } from './reading/read-change.ts'
import { type ChangedFile, opsOf } from './reading/run.ts'
import { storyline } from './storyline.ts'
import { summaryOf } from './summary.ts'

export interface AnalyzeOptions {
  /** A commit or ref. Default: the commit where the branch left the main one. */
  base?: string
  /** The output of `git status`, if it has just been read. */
  status?: KnownStatus
  /** Null analyzes without an atlas. By default, the repository is scanned. */
  atlas?: Atlas | null
  onProgress?: (progress: AnalysisProgress) => void
  /** Returns an earlier analysis of the same inputs, if there is one. `sign` returns a hash of the inputs. */
  known?: (sign: () => string) => Analysis | undefined
}

/**
 * Analyzes the change in the worktree that contains `folder`. It blocks while git runs, so call it off the event loop.
 * Each step uses the results of those before it.
 */
export function analyze(folder: string, options: AnalyzeOptions = {}): Analysis {
  const repo = repoRoot(folder)
  const run = readChange(repo, { ...options, atlas: options.atlas === undefined ? scanned(repo) : options.atlas })
  const known = options.known?.(run.sign)
  if (known) return known
  const registry = serviceRegistry(repo, run.config, run.workingFiles)

  const tables = tableNames(run)
  findEffects(run, tables)
  const entries = findEntries(run, registry)
  linkFiles(run, registry)
  const viaServices = followServices(run, registry, tables)
  const isOutput = generatedOutputs(run)
  const impacted = findImpacted(run, isOutput)
  addEntries(run, entries)
  addCallers(run, entries, isOutput)
  addSinks(run)
  setColumns(run, entries)
  const patterns = checkPatterns(run)

  const found = { entries: [...entries.list], viaServices, impacted, patterns }
  const summary = summaryOf(run, found)
  run.edges.dropUnsureCalls()
  tellApart(run.nodes.values())
  const ops = opsOf(run)
  const story = storyline({
    entries: entries.list.map((entry) => ({
      ...entry,
      implFile: entry.implFile ?? entries.implFiles.get(entry.key),
      calls: entries.calls.get(entry.key) ?? [],
    })),
    edges: run.edges,
    ops,
    files: run.files,
    isGenerated: isOutput,
    isWiring,
  })
  return {
    repo: basename(repo),
    repoPath: repo,
    base: run.base,
    head: 'working tree',
    generatedAt: new Date().toISOString(),
    summary,
    nodes: inStoryOrder([...run.nodes.values()], story.entries),
    edges: [...run.edges],
    ops,
    ...found,
    files: [
      ...run.files.map(analysisFile),
      ...run.unread.map((file) => ({ ...analysisFile({ ...file, layer: 'other' }), unread: true as const })),
    ],
    ...(Object.keys(run.unlisted).length > 0 && { unlisted: run.unlisted }),
    agentCommand: run.config.agentCommand,
    storyline: story,
  }
}

/** Returns null on errors, because an analysis is also useful without an atlas. */
function scanned(repo: string): Atlas | null {
  try {
    return scan(repo)
  } catch {
    return null
  }
}

function analysisFile(file: DiffFile & Pick<ChangedFile, 'layer'>): AnalysisFile {
  const { path, oldPath, status, layer, added, removed, cut, binary, executable, link, hunks } = file
  return {
    path,
    ...(status === 'renamed' && oldPath && { oldPath }),
    status,
    layer,
    added,
    removed,
    ...(cut && { cut }),
    ...(binary && { binary }),
    ...(executable !== undefined && { executable }),
    ...(link !== undefined && { link }),
    hunks,
  }
}
