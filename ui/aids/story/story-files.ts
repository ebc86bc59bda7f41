import type { Story, StoryFile } from '../../../common/records/story.ts'
import { perRecord } from '../../core/per-analysis.ts'

/** What a story says of each file, by its path. */
export const storyFiles = perRecord(
  ({ files }: Story): ReadonlyMap<string, StoryFile> => new Map(files.map((file) => [file.path, file])),
)
