import { countAtBase, grepArgs, type PatternCount } from './grep.ts'
import { textFlag } from './hidden-text.ts'
import { parseListing } from './listing.ts'
import { remember } from './memo.ts'
import { commitOf, isCommitId } from './refs.ts'
import { GitError, git } from './run-git.ts'
import { textsAt } from './texts-at.ts'

export interface CommittedLine {
  path: string
  text: string
}

// So many texts are held at a time.
const TEXTS_AT_ONCE = 500

/**
 * How many lines match each pattern in the commit that `base` names, like `countAtBase`, but found in one search. The
 * patterns have to mean the same in Perl's style and in JavaScript's.
 */
export function countEachAtBase(
  repo: string,
  base: string,
  patterns: readonly RegExp[],
  globs: readonly string[],
): PatternCount[] {
  const commit = commitOf(repo, base)
  const sources = patterns.map(({ source }) => source)
  return remember([commit, sources, globs], () => {
    const lines = isCommitId(commit) ? committedLines(repo, commit, patterns, globs) : []
    if (!lines) return sources.map((source) => countAtBase(repo, commit, source, globs))
    return patterns.map((pattern) => countIn(lines, pattern))
  })
}

function countIn(lines: readonly CommittedLine[], pattern: RegExp): PatternCount {
  const counts = new Map<string, number>()
  for (const { path, text } of lines) if (pattern.test(text)) counts.set(path, (counts.get(path) ?? 0) + 1)
  const files = Array.from(counts, ([path, count]) => ({ path, count })).sort((a, b) => b.count - a.count)
  return { total: files.reduce((sum, { count }) => sum + count, 0), files }
}

/**
 * The lines of a commit's files that match one of the patterns, in the order of their files; undefined when git can't tell,
 * or when they are more than its output can take.
 */
export function committedLines(
  repo: string,
  commit: string,
  patterns: readonly RegExp[],
  globs: readonly string[],
): CommittedLine[] | undefined {
  try {
    // Most files stand in the worktree as they do in the commit, and there git searches them many times faster.
    const args = ['diff', '--name-only', '--no-renames', '--no-ext-diff', '-z', commit, '--', ...globs]
    const changed = new Set(parseListing(git(repo, args)))
    const wanted = patterns.flatMap(({ source }) => grepArgs(repo, source))
    const found = parseMatches(matchesOf(repo, ['grep', textFlag(repo), '-z', ...wanted, '--', ...globs]))
    const same = found.filter(({ path }) => !changed.has(path))
    return [...same, ...linesOf(repo, commit, [...changed], patterns)].sort((a, b) => compare(a.path, b.path))
  } catch {
    return undefined
  }
}

/** Reads what `git grep -z` prints. */
export const parseMatches = (output: string): CommittedLine[] =>
  Array.from(output.matchAll(/([^\0]+)\0([^\n]*)\n/g), ([, path = '', text = '']) => ({ path, text }))

function matchesOf(repo: string, args: readonly string[]): string {
  try {
    return git(repo, args)
  } catch (error) {
    // Git's way to say that nothing matches.
    if (error instanceof GitError && error.code === 1) return ''
    throw error
  }
}

function linesOf(repo: string, commit: string, paths: readonly string[], patterns: readonly RegExp[]): CommittedLine[] {
  const lines: CommittedLine[] = []
  for (let at = 0; at < paths.length; at += TEXTS_AT_ONCE)
    for (const [path, text] of textsAt(repo, commit, paths.slice(at, at + TEXTS_AT_ONCE)))
      if (!text.includes('\0'))
        for (const line of text.split('\n'))
          if (patterns.some((pattern) => pattern.test(line))) lines.push({ path, text: line })
  return lines
}

// As git orders paths, whatever the person's language.
const compare = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0)
