import { grepArgs } from '../git/grep.ts'
import { parseListing } from '../git/listing.ts'
import { git, MAX_OUTPUT } from '../git/run-git.ts'
import { IGNORE } from '../packs/shared/project.ts'

export interface Search {
  /** A file or line counts when one of these is found in it. Names from a repository are safe as `text` and `words`. */
  patterns: readonly string[]
  /** How the patterns are written: as they are, as they are and whole words, or as either kind of expression. */
  as: 'text' | 'words' | 'extended' | 'perl'
  /** Empty for all files. */
  globs: readonly string[]
  /** The commit to search in place of the working tree. */
  commit?: string
  /** Searches files too that git doesn't know yet. */
  untracked?: true
}

export interface FoundLine {
  path: string
  line: number
  text: string
}

/** The files that hold a pattern, in git's order, without those that are never read as code; none when git can't tell. */
export function filesWith(repo: string, search: Search): string[] {
  const found = grep(repo, ['-l'], search)
  return parseListing(found)
    .map((name) => pathOf(name, search))
    .filter((path) => !IGNORE.test(path))
}

/** The lines that hold a pattern; undefined when they are more than git's output can take. */
export function linesWith(repo: string, search: Search): FoundLine[] | undefined {
  const found = grep(repo, ['-n'], search)
  return Buffer.byteLength(found) >= MAX_OUTPUT ? undefined : parseLines(found, search)
}

/** Reads what `git grep -n -z` prints. */
export function parseLines(output: string, search: Pick<Search, 'commit'>): FoundLine[] {
  const lines: FoundLine[] = []
  for (const [, name = '', line, text = ''] of output.matchAll(/([^\0]+)\0(\d+)\0([^\n]*)\n/g)) {
    const path = pathOf(name, search)
    if (!IGNORE.test(path)) lines.push({ path, line: Number(line), text })
  }
  return lines
}

function grep(repo: string, output: readonly string[], search: Search): string {
  const { patterns, as, globs, commit, untracked } = search
  if (patterns.length === 0) return ''
  const wanted = patterns.flatMap((pattern) => {
    if (as === 'perl') return grepArgs(repo, pattern)
    // Behind `-e`, a pattern that begins with a hyphen can't become an option: `-O` would start a program.
    return [as === 'extended' ? '-E' : '-F', '-e', pattern]
  })
  const args = ['grep', '-I', '-z', ...output, ...(as === 'words' ? ['-w'] : []), ...(untracked ? ['--untracked'] : [])]
  return git(repo, [...args, ...wanted, ...(commit ? [commit] : []), '--', ...globs], { allowFail: true })
}

const pathOf = (name: string, { commit }: Pick<Search, 'commit'>): string =>
  commit ? name.slice(commit.length + 1) : name
