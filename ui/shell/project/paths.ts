const LENGTH = 36

/** Shortens a path for the project menu: the home folder becomes "~", and the middle of a long path is omitted. */
export function shownPath(path: string): string {
  const text = path.replace(/^\/Users\/[^/]+(?=\/|$)/, '~')
  return text.length > LENGTH ? `${text.slice(0, 20)}…${text.slice(-15)}` : text
}
