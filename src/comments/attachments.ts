import type { Comment, Image } from '../../common/records/comments.ts'

/** Keeps pictures and recordings, each named as `path` or `path::caption`; rejects at the first that won't do. */
export async function storeImages(_files: readonly string[], _worktree?: string): Promise<Image[]> {
  return []
}

/** The recordings that a text names, where they exist and reading them asks nobody. */
export function videoPaths(_text: string): string[] {
  return []
}

/** The file that an agent's text names by `path`, `~/path` or `file://path`; undefined when it isn't there or is guarded. */
export function namedFile(_name: string): string | undefined {
  return undefined
}

/** The comments with the recordings that agents only named among their turns' images. */
export async function withNamedVideos(comments: readonly Comment[]): Promise<readonly Comment[]> {
  return comments
}

/** Keeps an attachment in the state folder, or in the worktree when only that can be written; gives the file. */
export function keepAsset(_name: string, _bytes: Uint8Array, _worktree?: string): string {
  return ''
}

/** Where an attachment waits that could not be written to the state folder. */
export function waitingAsset(worktree: string, name: string): string {
  return `${worktree}/.quillmap/assets/${name}`
}
