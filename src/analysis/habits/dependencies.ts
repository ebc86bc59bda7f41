import type { ChangedFile } from '../reading/run.ts'
import type { UntitledFinding } from './structure.ts'

const TABLE = /^\s*"(?:dev|peer|optional)?[dD]ependencies"\s*:\s*\{/
const MEMBER = /^\s*"([^"]+)"\s*:/
const VERSION = /^\s*"(@?[\w./-]+)"\s*:\s*"[\^~]?\d/

/** Returns the packages that the change adds to a `package.json`. Updated versions don't count. */
export function newDependencies({ path, content, hunks }: ChangedFile): UntitledFinding[] {
  if (!path.endsWith('package.json')) return []
  const lines = hunks.flatMap((hunk) => hunk.lines)
  const removed = new Set(lines.flatMap(({ t, text }) => (t === '-' ? (MEMBER.exec(text)?.[1] ?? []) : [])))
  const all = content.split('\n')
  return lines.flatMap(({ t, text, newNo }): UntitledFinding[] => {
    const name = t === '+' ? VERSION.exec(text)?.[1] : undefined
    if (!name || !newNo || removed.has(name) || !TABLE.test(lineAround(all, newNo))) return []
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

const indentOf = (line: string) => line.search(/\S/)

/** Returns the line that opens the object around a line. Tables such as `overrides` also contain names and versions. */
function lineAround(lines: readonly string[], number: number): string {
  const level = indentOf(lines[number - 1] ?? '')
  return lines.slice(0, number - 1).findLast((line) => line.trim() && indentOf(line) < level) ?? ''
}
