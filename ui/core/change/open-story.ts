import { oncePer } from '../../../common/once.ts'
import type { Story, StoryFile } from '../../../common/records/story.ts'
import { aidsState } from '../state/aids-state.ts'
import { pageState } from '../state/state.ts'

export function openStory(): Story | null {
  const { story } = aidsState
  return story?.session === pageState.openId ? story : null
}

export const storyFiles = oncePer(
  ({ files }: Story): ReadonlyMap<string, StoryFile> => new Map(files.map((file) => [file.path, file])),
)

export function storyFile(path: string): StoryFile | undefined {
  const story = openStory()
  return story ? storyFiles(story).get(path) : undefined
}
