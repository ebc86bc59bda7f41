/** One part of a prompt under a heading of its own; nothing when it has no text. */
export const section = (heading: string, text: string): string => text && `\n## ${heading}\n${text}`

/** A prompt from its parts, without those that are empty. */
export const promptOf = (...parts: readonly (string | false | undefined)[]): string => parts.filter(Boolean).join('\n')

const MOST_LISTED = 200

/** Files in the order in which a request runs through them, numbered from 1; `note` may add something to each. */
export const numberedPaths = (order: readonly string[], note: (path: string) => string = () => ''): string =>
  order
    .slice(0, MOST_LISTED)
    .map((path, at) => `${at + 1}. ${path}${note(path)}`)
    .join('\n')
