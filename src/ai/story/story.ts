import type { Story } from '../../../common/records/story.ts'
import { storyError } from '../models/answer.ts'
import { askModel } from '../models/model-client.ts'
import type { WriteOptions } from '../prompts/write-options.ts'
import { writeLines } from './file-lines.ts'
import { snapshot } from './snapshot.ts'
import { type StoryRun, shownFiles, startRun } from './story-run.ts'
import { writeSummary } from './summary.ts'

export interface StoryOptions extends WriteOptions {
  /** Also replaces a summary of an earlier version. A missing one is always written. */
  summarize?: boolean
  /** Writes everything again, even if it is cached. */
  force?: boolean
  /** Called with the current story whenever a part of it changes. */
  onProgress?: (story: Story) => void
}

/**
 * Returns what could be written. If a request fails, `error` contains its message. If everything is cached, `context`
 * isn't called.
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
