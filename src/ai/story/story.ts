import type { Story } from '../../../common/records/story.ts'
import { storyError } from '../models/answer.ts'
import { askModel } from '../models/model-client.ts'
import type { WriteOptions } from '../prompts/write-options.ts'
import { writeLines } from './file-lines.ts'
import { snapshot } from './snapshot.ts'
import { type StoryRun, shownFiles, startRun } from './story-run.ts'
import { writeSummary } from './summary.ts'

export interface StoryOptions extends WriteOptions {
  /** Also has a summary written anew that is about an earlier version. A first one is always written. */
  summarize?: boolean
  /** Has everything written anew, whatever is known. */
  force?: boolean
  /** Hears of the story as it stands whenever something of it changes. */
  onProgress?: (story: Story) => void
}

/**
 * Writes what a change does, a line for each code file and a summary, and gives what it could: a request that fails leaves its
 * sentence in `error`. What was written for the same diffs is not asked for again, and then no context is gathered either.
 */
export async function writeStory({
  context,
  onProgress,
  force = false,
  summarize = true,
  complete = askModel,
  ...options
}: StoryOptions): Promise<Story> {
  const run = await startRun({ ...options, complete, force })
  const missing = shownFiles(run).filter((path) => !run.lines.has(path))
  const needsSummary = !run.isSmall && (!run.summary || (run.isStale && (summarize || force)))
  if (missing.length === 0 && !needsSummary) return snapshot(run, 'ready')

  const said = await context()
  await writeLines(run, missing, said, () => onProgress?.(snapshot(run, 'working')))
  if (needsSummary) await writeSummary(run, said).catch((error) => void run.errors.push(storyError(error)))
  return snapshot(run, hasNothing(run) ? 'error' : 'ready')
}

const hasNothing = ({ errors, summary, isSmall }: StoryRun) => errors.length > 0 && !summary && !isSmall
