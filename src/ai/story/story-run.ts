import { setImmediate as turn } from 'node:timers/promises'
import type { Analysis, AnalysisFile } from '../../../common/records/analysis.ts'
import type { AffectedItem, StoryFile } from '../../../common/records/story.ts'
import { cachedText } from '../cache/cache.ts'
import { type CacheKey, keyOf } from '../cache/cache-keys.ts'
import { lastOf } from '../cache/earlier.ts'
import type { StoryLine, StorySummary } from '../cache/story-records.ts'
import { fileKind } from '../files/file-kinds.ts'
import { affectsOf, flowOrder } from '../files/flow-order.ts'
import { generatedFiles } from '../files/generated-files.ts'
import { headOf } from '../files/worktree-text.ts'
import type { Complete } from '../models/model-client.ts'
import { rawPatch } from '../prompts/patches.ts'
import type { WriteOptions } from '../prompts/write-options.ts'

const MAX_FILES = 120
// A change needs a summary if it reaches one of these numbers. `reached` counts entry points and effects.
const SUMMARY_FROM = { files: 3, reached: 2 }

/** A changed file in a story, with everything that doesn't need a model. */
export interface ToldFile extends Pick<StoryFile, 'kind' | 'fixed'> {
  file: AnalysisFile
  /** Cache key of the line about exactly this diff. */
  key: CacheKey<StoryLine>
  affects: AffectedItem[]
}

/** A story that is being written. */
export interface StoryRun extends Omit<WriteOptions, 'context'> {
  complete: Complete
  force: boolean
  /** All changed files by path, in flow order. */
  files: ReadonlyMap<string, ToldFile>
  /** Paths of the files with code, in flow order. Only the first `MAX_FILES` get lines. */
  code: readonly string[]
  isSmall: boolean
  /** By path. `lines` are about the current diffs. `earlier` ones are shown until they are replaced. */
  lines: Map<string, StoryLine>
  earlier: Map<string, StoryLine>
  failed: Set<string>
  writing: Set<string>
  waiting: string[]
  summaryKey: CacheKey<StorySummary>
  summary?: StorySummary
  /** Whether the summary is about an earlier version of the change. */
  isStale: boolean
  /** Sentences for the user. */
  errors: string[]
}

/** Loads everything that needs no model. */
export async function startRun(options: Omit<StoryRun, keyof Found>): Promise<StoryRun> {
  const { repo, worktree, analysis, settings, force } = options
  const files = await toldFiles(worktree, analysis, settings.fileModel)
  const code = [...files].filter(([, { kind }]) => kind === 'code').map(([path]) => path)

  const lines = new Map<string, StoryLine>()
  const earlier = new Map<string, StoryLine>()
  for (const path of code.slice(0, MAX_FILES)) {
    const line = cachedText(repo, files.get(path)!.key)
    const last = line ?? lastOf(options, keyOf.lastFileLine(settings.fileModel, worktree, path))
    if (line && !force) lines.set(path, line)
    else if (last) earlier.set(path, last)
  }

  const reached = analysis.nodes.filter(({ type }) => type !== 'file').length
  const isSmall = code.length < SUMMARY_FROM.files && reached < SUMMARY_FROM.reached
  const summaryKey = keyOf.summary(
    settings.model,
    [...files.values()].map(({ key }) => key),
  )
  const present = force ? undefined : cachedText(repo, summaryKey)
  const summary = present ?? (isSmall ? undefined : lastOf(options, keyOf.lastSummary(worktree)))
  return {
    ...options,
    ...{ files, code, isSmall, lines, earlier, summaryKey, summary, isStale: summary !== present },
    ...{ failed: new Set(), writing: new Set(), waiting: [], errors: [] },
  }
}

type Found = Omit<StoryRun, keyof WriteOptions | 'force'>

/** Returns the paths of the files that get lines. */
export const shownFiles = ({ code }: StoryRun): readonly string[] => code.slice(0, MAX_FILES)

async function toldFiles(worktree: string, analysis: Analysis, fileModel: string): Promise<Map<string, ToldFile>> {
  const byPath = new Map(analysis.files.map((file) => [file.path, file]))
  const order = flowOrder(analysis)
  const present = order.filter((path) => byPath.get(path)?.status !== 'deleted')
  const generated = await generatedFiles(worktree, present, analysis)
  const told = new Map<string, ToldFile>()
  for (const path of order) {
    // Let the engine handle other requests: a change may have hundreds of thousands of lines.
    await turn()
    const file = byPath.get(path)!
    const head = file.status === 'deleted' ? '' : headOf(worktree, path)
    told.set(path, {
      file,
      ...fileKind(file, { head, generated: generated.has(path) }),
      key: keyOf.fileLine(fileModel, path, rawPatch(file.hunks, path)),
      affects: affectsOf(analysis, path),
    })
  }
  return told
}
