import { groupBy } from '../../../common/group-by.ts'
import { oncePer } from '../../../common/once.ts'
import { LruCache } from '../../base/lru-cache.ts'
import { type CommittedFiles, committedFiles } from '../../git/files/committed-files.ts'
import { isText, textFlag } from '../../git/files/hidden-text.ts'
import { parseListing } from '../../git/run/listing.ts'
import { git, gitSync } from '../../git/run/run-git.ts'
import { isOurFile } from '../../git/worktree/own-folder.ts'
import { quoted } from '../../packs/contract.ts'
import { LANGUAGES, type Tagged } from '../../packs/registry.ts'
import { IGNORE, VENDORED } from '../../packs/shared/project.ts'
import { READER_GLOBS } from '../text/source-files.ts'
import { type Run, textIdentity } from './run.ts'
import { longestWordOf, wordsIn } from './words.ts'

export interface Search {
  /** Alternatives, of which one has to match. With `text` and `words`, names from a repository need no escaping. */
  patterns: readonly string[]
  /** Literal text, literal whole words, or POSIX extended expressions. */
  as: 'text' | 'words' | 'extended'
  /** Empty for all files. */
  globs: readonly string[]
}

export interface FoundLine {
  path: string
  line: number
  text: string
}

/** Returns the files that contain a pattern, in git's order, without those that are never read. Empty if git fails. */
export function filesWith(repo: string, search: Search): string[] {
  const found = search.patterns.length > 0 ? gitSync(repo, grepArgs(repo, '-l', search), { onFailure: 'output' }) : ''
  return parseListing(found).filter((path) => !IGNORE.test(path))
}

// The user is waiting for the result, and git can take minutes for a very long line.
const PATIENCE_MS = 10_000

/** Returns the lines that contain a pattern; only the first ones if there are too many, or git takes too long. */
export async function linesWith(repo: string, search: Search): Promise<FoundLine[]> {
  return parseLines(await git(repo, grepArgs(repo, '-n', search), { onFailure: 'output', timeoutMs: PATIENCE_MS }))
}

/** Parses the output of `git grep -n -z`. */
export function parseLines(output: string): FoundLine[] {
  const lines: FoundLine[] = []
  for (const [, path = '', line, text = ''] of output.matchAll(/([^\0]+)\0(\d+)\0([^\n]*)\n/g))
    if (!IGNORE.test(path)) lines.push({ path, line: Number(line), text })
  return lines
}

// In characters. For more code than this, git is faster than our own search.
const MOST_SEARCHED = 24 * 1024 * 1024
const answers = new LruCache<readonly string[]>(4 * 1024 * 1024)

/** Returns the first `most` files of the worktree that contain a pattern, in git's order, and all changed files. */
export function mayHold(run: SearchedRun, search: Search, most = Number.POSITIVE_INFINITY): string[] {
  const changed = run.files.map(({ path }) => path)
  if (search.patterns.length === 0) return changed
  const holds = holder(search)
  const isOther = changedPaths(run.files)
  const found = merged(
    holdingAtBase(run, search, holds).filter((path) => !isOther.has(path)),
    holdingNow(run, search, holds),
  )
  return [...new Set([...found.slice(0, most), ...changed])]
}

type SearchedRun = Pick<Run, 'repo' | 'commit' | 'files' | 'unread' | 'known'>

const changedPaths = oncePer(
  (files: Run['files']) => new Set(files.flatMap(({ path, oldPath }) => [path, oldPath ?? path])),
)

// By search, and then by `textIdentity`.
const answersNow = new LruCache<WeakMap<object, boolean>>(4 * 1024 * 1024)
const SIZE_OF_ANSWER = 50

/** Searches the changed files, except for untracked ones. */
function holdingNow({ files, known }: SearchedRun, search: Search, holds: (text: string) => boolean): string[] {
  const key = JSON.stringify(search)
  const answers = answersNow.get(key) ?? answersNow.keep(key, new WeakMap(), SIZE_OF_ANSWER * files.length)
  const isFound = (path: string, text: string) => {
    const id = known(path, textIdentity)
    const before = answers.get(id)
    if (before !== undefined) return before
    const answer = holds(text)
    answers.set(id, answer)
    return answer
  }
  const tracked = files.filter(({ untracked, content }) => !untracked && content)
  const searched = new Set(
    pathsLike(
      tracked.map(({ path }) => path),
      search.globs,
    ),
  )
  return tracked.flatMap(({ path, content }) => (searched.has(path) && isFound(path, content) ? path : []))
}

/** Searches the files at the base, so that worktrees share the result. `mayHold` searches the changed files. */
function holdingAtBase(run: SearchedRun, search: Search, holds: (text: string) => boolean): readonly string[] {
  const { repo, commit } = run
  const key = JSON.stringify([commit, search])
  const before = answers.get(key)
  if (before) return before
  const files = committedFiles(repo, commit)
  const code = codeAt(commit, files, search.globs)
  const isOther = changedPaths(run.files)
  const isLarge = code.length > MOST_SEARCHED
  const found = isLarge
    ? merged(
        filesWith(repo, search).filter((path) => !isOther.has(path) && !VENDORED.test(path)),
        files.filter(
          code.paths.filter((path) => isOther.has(path)),
          holds,
        ),
      )
    : files.filter(mayName(code, files, search), holds)
  // Git searches the worktree, so an edit since the start of the analysis would affect all worktrees with this commit.
  return isLarge && isEditedSince(run) ? found : answers.keep(key, found, found.join().length)
}

/** Whether a tracked file was edited after the changes were listed. */
function isEditedSince({ repo, files, unread }: SearchedRun): boolean {
  const listed = new Set([...files, ...unread].map(({ path }) => path))
  const edited = parseListing(gitSync(repo, ['ls-files', '--modified', '-z'], { onFailure: 'output' }))
  return edited.some((path) => !listed.has(path) && !isOurFile(path, true))
}

interface CommittedCode {
  paths: readonly string[]
  /** The total length of all texts. */
  length: number
  /** The number of searches for names so far. */
  searches: number
  /** The distinct words of each file, in the order of `paths`. */
  words?: readonly string[]
}

const codes = new LruCache<CommittedCode>(32 * 1024 * 1024)
/** The estimated length of a text's distinct words, as a share of the text. */
const SHARE_OF_WORDS = 0.3

function codeAt(commit: string, { paths, isLink, find }: CommittedFiles, globs: readonly string[]): CommittedCode {
  const key = [commit, ...globs].join()
  const known = codes.get(key)
  if (known) return known
  // Copies of libraries don't use the application, but they may be much larger.
  const searched = pathsLike(paths, globs).filter((path) => !IGNORE.test(path) && !VENDORED.test(path) && !isLink(path))
  const length = find(searched, 'length', (text) => text.length).reduce((sum, each) => sum + each, 0)
  const size = searched.join().length + Math.min(length, MOST_SEARCHED) * SHARE_OF_WORDS
  return codes.keep(key, { paths: searched, length, searches: 0 }, size)
}

/** Splitting all texts into words takes as long as this many searches. */
const FEW_SEARCHES = 5

/**
 * Returns the files that may match a search for names. It only checks the distinct words of each file, which are much
 * shorter than its text.
 */
function mayName(code: CommittedCode, { find }: CommittedFiles, { patterns, as }: Search): readonly string[] {
  if (as === 'extended' || code.searches++ < FEW_SEARCHES) return code.paths
  code.words ??= find(code.paths, 'words', wordsIn)
  const { paths, words } = code
  const longest = patterns.map(longestWordOf)
  const any = new RegExp(longest.map(quoted).join('|'))
  return paths.filter((_, at) => any.test(words[at]!))
}

const merged = (a: readonly string[], b: readonly string[]): string[] =>
  [...a, ...b].sort((one, other) => (one < other ? -1 : one > other ? 1 : 0))

/** Returns a function that checks whether a text contains a pattern, with the same result as git. */
export function holder({ patterns, as }: Pick<Search, 'patterns' | 'as'>): (text: string) => boolean {
  const pattern = new RegExp(as === 'extended' ? patterns.map(inOneLine).join('|') : namesIn(patterns, as), 'm')
  return (text) => pattern.test(text) && isText(text)
}

/** Git searches line by line, so character classes must not match line breaks. */
const inOneLine = (ere: string): string =>
  `(?:${ere.replaceAll('[^', '[^\\n').replaceAll('[[:space:]]', '[ \\t\\r\\f\\v]')})`

function namesIn(names: readonly string[], as: 'text' | 'words'): string {
  const any = [...names]
    .sort((a, b) => b.length - a.length)
    .map(quoted)
    .join('|')
  if (as === 'text') return any
  // Git takes the longest name at a position, and only then checks whether the word ends there.
  return names.every((name) => /^\w+$/.test(name)) ? `\\b(?:${any})\\b` : `(?<!\\w)(?=(${any}))\\1(?!\\w)`
}

/** Like `mayHold`, for the rules of packs: one search per language, limited to `most` files for each rule. */
export function mayFit(run: SearchedRun, rules: readonly Tagged<{ ere: string }>[], most: number): string[] {
  return [...groupBy(rules, ({ language }) => language)].flatMap(([language, ofLanguage]) => {
    const eres = ofLanguage.map(({ ere }) => ere)
    const globs = LANGUAGES.find(({ id }) => id === language)?.globs ?? READER_GLOBS
    return mayHold(run, { patterns: eres, as: 'extended', globs }, most * eres.length)
  })
}

const LETTERS = 'abcdefghijklmnopqrstuvwxyz'
const BRACKETS = /\\.|\[\^?\]?(?:\[:\w+:\]|[^\]])*\]/g

/** Replaces ranges like `[a-z]` by all of their characters. In UTF-8, git is several times slower with a range. */
const withoutRanges = (ere: string): string =>
  ere.replace(BRACKETS, (part) =>
    part.startsWith('\\')
      ? part
      : part
          .replace('[:space:]', ' \t\r\f\v')
          .replace('a-z', LETTERS)
          .replace('A-Z', LETTERS.toUpperCase())
          .replace('0-9', '0123456789'),
  )

function grepArgs(repo: string, output: '-l' | '-n', { patterns, as, globs }: Search): string[] {
  // Git tries separate patterns one by one on each line, which is much slower than a single combined pattern.
  const joined = patterns.map((each) => (as === 'extended' ? `(${withoutRanges(each)})` : quoted(each))).join('|')
  // `-e` keeps a pattern that starts with a hyphen from becoming an option: `-O` would start a program.
  const words = as === 'words' ? ['-w'] : []
  return ['grep', textFlag(repo), '-z', output, ...words, '-E', '-e', joined, '--', ...globs]
}

/** Returns the paths that match one of the globs, which must look like `*.ts`. Without globs, it returns all paths. */
export function pathsLike(paths: readonly string[], globs: readonly string[]): readonly string[] {
  const ends = globs.map((glob) => glob.slice(1))
  return ends.length === 0 ? paths : paths.filter((path) => ends.some((end) => path.endsWith(end)))
}
