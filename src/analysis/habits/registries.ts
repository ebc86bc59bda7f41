import { groupBy } from '../../../common/group-by.ts'
import { committedFiles } from '../../git/files/committed-files.ts'
import type { Run } from '../reading/run.ts'
import { quoteLine } from '../text/lines.ts'
import type { UntitledFinding } from './structure.ts'

const LOCK_FILE = /(?:^|\/)(?:package-lock\.json|npm-shrinkwrap\.json|pnpm-lock\.yaml|[^/]+\.lock)$/
/** The host of a package's address. Addresses with other keys, such as `homepage`, aren't downloaded. */
const SOURCE =
  /\b(?:resolved|tarball|registry|remote|source|url(?= = ))["']?[ \t]{0,9}[:=]?[ \t]{0,9}["']?(?:\{ ?\w+ = ")?[a-z+]{3,20}:\/\/(?:[^/@\s"']{1,200}@)?([\w.-]{1,200})/
/** Files that say where packages come from. */
const NAMES_SOURCES = new RegExp(`${LOCK_FILE.source}|(?:^|/)(?:\\.npmrc|\\.yarnrc|pyproject\\.toml)$`)
const USUAL_SOURCES = new Set([
  'registry.npmjs.org',
  'registry.yarnpkg.com',
  'github.com',
  'codeload.github.com',
  'pypi.org',
  'files.pythonhosted.org',
  'index.crates.io',
  'static.crates.io',
  'rubygems.org',
  'index.rubygems.org',
])
const MOST_QUOTED = 140

/** Reports lock files that now download packages from a host that the repository didn't use before. */
export function otherRegistries({ repo, commit, files, unread, textOf }: Run): UntitledFinding[] {
  const changed = [...files, ...unread].filter(({ path, status }) => LOCK_FILE.test(path) && status !== 'deleted')
  // The diff of a lock file may be truncated, so read the whole text.
  const places = changed.flatMap(({ path }) => sourcesIn(textOf(path)).map((source) => ({ file: path, ...source })))
  const unusual = groupBy(places, ({ host }) => host)
  for (const host of USUAL_SOURCES) unusual.delete(host)
  if (unusual.size === 0) return []
  const { paths, find } = committedFiles(repo, commit)
  const naming = paths.filter((path) => NAMES_SOURCES.test(path))
  const hosts = find(naming, 'hosts of packages', (text) => sourcesIn(text).map(({ host }) => host))
  for (const host of hosts.flat()) unusual.delete(host)
  return Array.from(unusual, ([host, [first]]) => {
    const { file, line, code } = first!
    const before = groupBy(hosts[naming.indexOf(file)] ?? [], (each) => each)
    return {
      id: `registry:${host}`,
      concern: 'Package registry',
      variant: host,
      verdict: 'check',
      note: `${file} now gets packages from ${host}. Check that this is intended.`,
      locations: [{ file, line, code: quoteLine(code, MOST_QUOTED) }],
      baseline: Array.from(before, ([label, { length }]) => ({ label, count: length, examples: [file] })),
    }
  })
}

function sourcesIn(text: string): { host: string; line: number; code: string }[] {
  return text.split('\n').flatMap((code, at) => {
    const host = SOURCE.exec(code)?.[1]
    return host ? { host, line: at + 1, code } : []
  })
}
