import type { Story, StoryFile } from '../../../common/records/story.ts'
import { aidsState } from '../state/aids-state.ts'
import { perRecord } from '../state/per-analysis.ts'
import { pageState } from '../state/state.ts'

/** The open change's story. */
export function openStory(): Story | null {
  const { story } = aidsState
  return story?.session === pageState.cur ? story : null
}

/** What a story says of each file, by its path. */
export const storyFiles = perRecord(
  ({ files }: Story): ReadonlyMap<string, StoryFile> => new Map(files.map((file) => [file.path, file])),
)

/** What the story says of a file of the open change. */
export function storyFile(path: string): StoryFile | undefined {
  const story = openStory()
  return story ? storyFiles(story).get(path) : undefined
}
