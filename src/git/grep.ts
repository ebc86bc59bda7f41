import { textFlag } from './hidden-text.ts'
import { remember } from './memo.ts'
import { commitOf, isCommitId } from './refs.ts'
import { type GitError, git } from './run-git.ts'

/** The source files in which patterns are counted unless the caller names others. */
export const COUNT_GLOBS: readonly string[] = [
  '*.ts',
  '*.tsx',
  '*.js',
  '*.jsx',
  '*.mjs',
  '*.cjs',
  '*.py',
  '*.rb',
  '*.go',
  '*.graphql',
  '*.gql',
  '*.sql',
]

export interface PatternCount {
  total: number
  /** Most matches first. */
  files: { path: string; count: number }[]
}

// Some builds of git come without Perl-style patterns; which, doesn't change while we run.
let perlStyle: boolean | undefined

/** What `git grep` needs to look for a Perl-style pattern: the flag, `-e` and the pattern as this git understands it. */
export function grepArgs(repo: string, pattern: string): string[] {
  perlStyle ??= hasPerlStyle(repo)
  return patternArgs(pattern, perlStyle)
}

/** The same for a git known to have Perl-style patterns, or not. */
export function patternArgs(pattern: string, perl: boolean): string[] {
  // Behind `-e`, a pattern that begins with a hyphen can't become an option: `-O` would start a program.
  return perl ? ['-P', '-e', pattern] : ['-E', '-e', plainPattern(pattern)]
}

/** How many lines match the pattern in the commit that `base` names; nothing when it names no commit or git can't tell. */
export function countAtBase(
  repo: string,
  base: string,
  pattern: string,
  globs: readonly string[] = COUNT_GLOBS,
): PatternCount {
  const commit = commitOf(repo, base)
  if (!isCommitId(commit)) return { total: 0, files: [] }
  return remember([repo, commit, pattern, globs], () => {
    const args = ['grep', '-c', textFlag(repo), '-z', ...grepArgs(repo, pattern), commit, '--', ...globs]
    return parseCounts(git(repo, args, { allowFail: true }), commit)
  })
}

/** Reads what `git grep -c -z` prints for a commit. */
export function parseCounts(text: string, commit: string): PatternCount {
  const files = [...text.matchAll(/([^\0]+)\0(\d+)\n/g)]
    .map(([, name, count]) => ({ path: name!.slice(commit.length + 1), count: Number(count) }))
    .sort((a, b) => b.count - a.count)
  return { total: files.reduce((sum, file) => sum + file.count, 0), files }
}

function plainPattern(pattern: string): string {
  return pattern
    .replaceAll('\\b', '')
    .replaceAll('\\w', '[A-Za-z0-9_]')
    .replaceAll('\\s', '[[:space:]]')
    .replaceAll('\\d', '[0-9]')
}

function hasPerlStyle(repo: string): boolean {
  try {
    git(repo, ['grep', '-q', '-P', '-e', 'x', 'HEAD', '--', 'no-such-file'])
    return true
  } catch (error) {
    // Finding nothing is a failure too.
    return !/PCRE|perl|not supported/i.test((error as GitError).reason)
  }
}
