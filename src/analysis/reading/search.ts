import type { LanguageId } from '../../../common/records/profile.ts'
import { textFlag } from '../../git/hidden-text.ts'
import { parseListing } from '../../git/listing.ts'
import { isCommitId } from '../../git/refs.ts'
import { git, gitOutput } from '../../git/run-git.ts'
import { quoted } from '../../packs/contract.ts'
import { LANGUAGES, type Tagged } from '../../packs/registry.ts'
import { IGNORE } from '../../packs/shared/project.ts'
import { READER_GLOBS, type Run } from './run.ts'

export interface Search {
  /** A file or line counts when one of these is found in it. Names from a repository are safe as `text` and `words`. */
  patterns: readonly string[]
  /** How the patterns are written: as they are, as they are and whole words, or as extended expressions. */
  as: 'text' | 'words' | 'extended'
  /** Empty for all files. */
  globs: readonly string[]
}

export interface FoundLine {
  path: string
  line: number
  text: string
}

/** The files that hold a pattern, in git's order, without those that are never read as code; none when git can't tell. */
export function filesWith(repo: string, search: Search): string[] {
  const found = search.patterns.length > 0 ? git(repo, grepArgs(repo, '-l', search), { allowFail: true }) : ''
  return parseListing(found).filter((path) => !IGNORE.test(path))
}

/** The lines that hold a pattern; the first of them when they are more than git's output can take. */
export async function linesWith(repo: string, search: Search): Promise<FoundLine[]> {
  return parseLines(await gitOutput(repo, grepArgs(repo, '-n', search)))
}

/** Reads what `git grep -n -z` prints. */
export function parseLines(output: string): FoundLine[] {
  const lines: FoundLine[] = []
  for (const [, path = '', line, text = ''] of output.matchAll(/([^\0]+)\0(\d+)\0([^\n]*)\n/g))
    if (!IGNORE.test(path)) lines.push({ path, line: Number(line), text })
  return lines
}

const KEPT = 100
// Those asked for last stand last.
const answers = new Map<string, readonly string[]>()

/**
 * The files that may hold a pattern: every file of the change, and of the others the first `most` that do. What a change leaves
 * alone stays as it is at the base, so git searches only once for as long as that is the same.
 */
export function mayHold(
  { repo, commit, files }: Pick<Run, 'repo' | 'commit' | 'files'>,
  search: Search,
  most = Number.POSITIVE_INFINITY,
): string[] {
  const changed = files.map(({ path }) => path)
  const key = isCommitId(commit) ? JSON.stringify([commit, search, most]) : ''
  const found = answers.get(key) ?? [...filesWith(repo, search).slice(0, most), ...changed]
  answers.delete(key)
  if (key) answers.set(key, found)
  if (answers.size > KEPT) answers.delete(answers.keys().next().value ?? '')
  return [...new Set([...found, ...changed])]
}

/** The same for what the packs look for: one search a language, with the first `most` files for each rule. */
export function mayFit(
  run: Pick<Run, 'repo' | 'commit' | 'files'>,
  rules: readonly Tagged<{ ere: string }>[],
  most: number,
): string[] {
  const patterns = new Map<LanguageId | undefined, string[]>()
  for (const { language, ere } of rules) patterns.set(language, [...(patterns.get(language) ?? []), ere])
  return [...patterns].flatMap(([language, eres]) => {
    const globs = LANGUAGES.find(({ id }) => id === language)?.globs ?? READER_GLOBS
    return mayHold(run, { patterns: eres, as: 'extended', globs }, most * eres.length)
  })
}

function grepArgs(repo: string, output: '-l' | '-n', { patterns, as, globs }: Search): string[] {
  // Git tries one pattern after the other on every line, and takes much longer for many than for one with many parts.
  const joined = patterns.map((pattern) => (as === 'extended' ? `(${pattern})` : quoted(pattern))).join('|')
  // Behind `-e`, a pattern that begins with a hyphen can't become an option: `-O` would start a program.
  const words = as === 'words' ? ['-w'] : []
  return ['grep', textFlag(repo), '-z', output, ...words, '-E', '-e', joined, '--', ...globs]
}
