/** The watch of a folder. */
export interface FolderWatch {
  /** False as long as something may happen that it doesn't tell. */
  readonly isReady?: boolean
  close(): void
}

/**
 * Watches a folder with all below it; throws when it can't. `onEvent` gets the path of what changed, from the folder on, when
 * it is known: '' for the folder as a whole. After `onError` nothing is told any more.
 */
export type WatchFolder = (folder: string, onEvent: (path: string | null) => void, onError: () => void) => FolderWatch

/** Whether nothing below a path is part of anybody's change, whatever git ignores. */
export const isLeftOut = (path: string): boolean => /(^|[\\/])(\.git|node_modules|\.quillmap)([\\/]|$)/.test(path)
