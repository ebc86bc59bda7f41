/** The paths that fit one of git's patterns for them, all of which say how a path ends (`*.ts`); without patterns, all. */
export function pathsLike(paths: readonly string[], globs: readonly string[]): readonly string[] {
  const ends = globs.map((glob) => glob.slice(1))
  return ends.length === 0 ? paths : paths.filter((path) => ends.some((end) => path.endsWith(end)))
}
