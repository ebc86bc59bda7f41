import { once } from '../../../common/once.ts'
import type { ChangedFile, Run } from '../reading/run.ts'
import { textBefore } from '../text/docstrings.ts'
import type { UntitledFinding } from './structure.ts'

const TABLE = /^\s*"(?:dev|peer|optional)?[dD]ependencies"\s*:\s*\{/
const USED = /^\s*"(@?[\w./-]+)"\s*:\s*"(?:[\^~<>=*\d]|catalog:|npm:|workspace:)/gm
const VERSION = /^\s*"(@?[\w./-]+)"\s*:\s*"[\^~]?\d/

const MANIFEST = /(?:^|\/)package\.json$/

/** Returns the packages that the change adds to a `package.json`, unless another one already contained them. */
export function newDependencies(run: Pick<Run, 'files' | 'workingFiles' | 'textOf'>): UntitledFinding[] {
  const changed = run.files.filter(({ path, layer }) => layer === 'config' && MANIFEST.test(path))
  const known = once(() => {
    const paths = new Set(changed.map(({ path }) => path))
    const others = [...run.workingFiles].filter((path) => MANIFEST.test(path) && !paths.has(path))
    const texts = [...others.map(run.textOf), ...changed.map(({ content, hunks }) => textBefore(content, hunks))]
    return new Set(texts.flatMap((text) => Array.from(text.matchAll(USED), ([, name]) => name)))
  })
  return changed.flatMap((file) => addedTo(file, known))
}

function addedTo(
  { path, content, hunks }: ChangedFile,
  known: () => ReadonlySet<string | undefined>,
): UntitledFinding[] {
  const lines = hunks.flatMap((hunk) => hunk.lines)
  const all = content.split('\n')
  return lines.flatMap(({ t, text, newNo }): UntitledFinding[] => {
    const name = t === '+' ? VERSION.exec(text)?.[1] : undefined
    if (!name || !newNo || known().has(name) || !TABLE.test(lineAround(all, newNo))) return []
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
