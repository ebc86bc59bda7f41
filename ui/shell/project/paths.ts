const LENGTH = 36

/** A path as the project menu shows it: the home folder as "~", and its middle left out where it is long. */
export function shownPath(path: string): string {
  const text = path.replace(/^\/Users\/[^/]+(?=\/|$)/, '~')
  return text.length > LENGTH ? `${text.slice(0, 20)}…${text.slice(-15)}` : text
}
