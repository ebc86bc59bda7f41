import type { ChangedFile } from '../reading/run.ts'
import type { UntitledFinding } from './structure.ts'

const TABLES = ['dependencies', 'devDependencies', 'peerDependencies', 'optionalDependencies'] as const
const MEMBER = /^\s*"([^"]+)"\s*:/
const VERSION = /^\s*"(@?[\w./-]+)"\s*:\s*"[\^~]?\d/

/** The packages that the change adds to a `package.json`. A raised version is none, and neither is the file's own. */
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

/** Undefined while the text doesn't parse: somebody may be at work on it. */
function dependenciesOf(text: string): Set<string> | undefined {
  try {
    const manifest = JSON.parse(text)
    return new Set(TABLES.flatMap((table) => Object.keys(manifest?.[table] ?? {})))
  } catch {
    return undefined
  }
}
