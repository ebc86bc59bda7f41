export const section = (heading: string, text: string): string => text && `\n## ${heading}\n${text}`

export const promptOf = (...parts: readonly (string | false | undefined)[]): string => parts.filter(Boolean).join('\n')

const MOST_LISTED = 200

/** `note` can add a text to each path. */
export const numberedPaths = (order: readonly string[], note: (path: string) => string = () => ''): string =>
  order
    .slice(0, MOST_LISTED)
    .map((path, at) => `${at + 1}. ${path}${note(path)}`)
    .join('\n')
