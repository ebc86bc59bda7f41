import { addTo } from '../../../common/group-by.ts'
import type { DiffFile } from '../../../common/records/diff.ts'
import type { ChangedFile, Run } from '../reading/run.ts'
import { quoteLine } from '../text/lines.ts'
import type { UntitledFinding } from './structure.ts'

const TABLES = ['dependencies', 'devDependencies', 'peerDependencies', 'optionalDependencies'] as const
const MEMBER = /^\s*"([^"]+)"\s*:/
const VERSION = /^\s*"(@?[\w./-]+)"\s*:\s*"[\^~]?\d/

/** Returns the packages that the change adds to a `package.json`. Updated versions don't count. */
export function newDependencies({ path, content, hunks }: ChangedFile): UntitledFinding[] {
  if (!path.endsWith('package.json')) return []
  const lines = hunks.flatMap((hunk) => hunk.lines)
  const removed = new Set(lines.flatMap(({ t, text }) => (t === '-' ? (MEMBER.exec(text)?.[1] ?? []) : [])))
  const known = dependenciesOf(content)
  return lines.flatMap(({ t, text, newNo }): UntitledFinding[] => {
    const name = t === '+' ? VERSION.exec(text)?.[1] : undefined
    if (!name || !newNo || removed.has(name) || known?.has(name) === false) return []
    return [
      {
        id: `dep:${name}`,
        concern: 'Dependencies',
        variant: name,
        verdict: 'new',
        note: `New dependency ${name} added to ${path}.`,
        locations: [{ file: path, line: newNo, code: text.trim() }],
        baseline: [],
      },
    ]
  })
}

/** Returns undefined if the text doesn't parse, for example because it is being edited. */
function dependenciesOf(text: string): Set<string> | undefined {
  try {
    const manifest = JSON.parse(text)
    return new Set(TABLES.flatMap((table) => Object.keys(manifest?.[table] ?? {})))
  } catch {
    return undefined
  }
}

const LOCK_FILE = /(?:^|\/)(?:package-lock\.json|npm-shrinkwrap\.json|pnpm-lock\.yaml|[^/]+\.lock)$/
/** The host of a package's address. Addresses with other keys, such as `homepage`, aren't downloaded. */
const SOURCE =
  /\b(?:resolved|tarball|registry|remote|source|url(?= = ))["']?[ \t]{0,9}[:=]?[ \t]{0,9}["']?(?:\{ ?\w+ = ")?[a-z+]{3,20}:\/\/(?:[^/@\s"']{1,200}@)?([\w.-]{1,200})/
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

/** Reports lock files that now download packages from a host that isn't a usual registry and wasn't used before. */
export function otherRegistries({ files, unread, textOf }: Run): UntitledFinding[] {
  return [...files, ...unread].filter(({ path }) => LOCK_FILE.test(path)).flatMap((file) => sourcesIn(file, textOf))
}

function sourcesIn({ path, hunks, cut }: DiffFile, textOf: Run['textOf']): UntitledFinding[] {
  const before = new Map<string, number>()
  const added = new Map<string, UntitledFinding['locations']>()
  for (const { t, text, newNo } of hunks.flatMap(({ lines }) => lines)) {
    const host = SOURCE.exec(text)?.[1]
    if (!host) continue
    if (t !== '+') before.set(host, (before.get(host) ?? 0) + 1)
    else addTo(added, host, { file: path, line: newNo!, code: quoteLine(text, MOST_QUOTED) })
  }
  const isNew = (host: string, count: number) => {
    if (before.has(host) || USUAL_SOURCES.has(host)) return false
    // The unchanged rest of the file may use it, too.
    const uses = cut
      ? []
      : textOf(path)
          .split('\n')
          .filter((line) => SOURCE.exec(line)?.[1] === host)
    return uses.length <= count
  }
  return Array.from(added)
    .filter(([host, places]) => isNew(host, places.length))
    .map(([host, [first]]) => ({
      id: `registry:${host}`,
      concern: 'Package registry',
      variant: host,
      verdict: 'check',
      note: `${path} now gets packages from ${host}. Check that this is intended.`,
      locations: [first!],
      baseline: Array.from(before, ([label, count]) => ({ label, count, examples: [path] })),
    }))
}
