import type { ChangedFile } from '../reading/run.ts'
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
