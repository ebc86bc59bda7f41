import { setImmediate as turn } from 'node:timers/promises'
import type { Impact } from '../../../../common/records/findings.ts'
import { functionsOf } from '../../../packs/registry.ts'
import { memberName } from '../../../packs/shared/member-name.ts'
import { lineText } from '../../files/file-kinds.ts'
import { notShipped } from '../../files/shipped.ts'
import { codeFiles, type Lead, type ReviewedChange } from './excerpts.ts'

const AROUND_USE = 6
const MOST_USES = 2
const AROUND_READ = 3
const MOST_READS = 3
const SHORTEST_COLUMN = 3
const MOST_REMOVED = 4
const SHORTEST_REMOVED = 4
const LINES_AT_ONCE = 1000

const IMPORT = /^\s*(?:import\b(?!\s*\()|from\s+\S+\s+import\b|use\s)/
const BRINGS_NAME = new RegExp(`${IMPORT.source}|^\\s*package\\s|\\brequire\\s*\\(`)

// The names come from the change and are searched for, so they may only contain letters, digits, "_" and "$".
const DROPPED = [
  /drop\s+column\s+(?:if\s+exists\s+)?["`]?([\w$]+)/,
  /rename\s+column\s+["`]?([\w$]+)/,
  /remove_column\s*(?:\(\s*)?:?\w+\s*,\s*[:"']?([\w$]+)/,
  /RemoveField\([^)]{0,200}?\bname\s*=\s*["']([\w$]+)/,
  /(?:drop|rename)Column\(\s*["'`]([\w$]+)/,
].map(({ source }) => new RegExp(source, 'i'))
const MAY_DROP = /column|RemoveField/i

/** Finds unchanged code that uses removed or incompatible functions ("breaks"), or edited ones ("affected"). */
export function importers({ code, analysis, files }: ReviewedChange, kind: Impact['kind']): Lead[] {
  const changed = new Set(files.order)
  return analysis.impacted
    .filter(({ file, impact }) => impact.kind === kind && changed.has(impact.uses) && !notShipped(file))
    .flatMap(({ file, impact }) => {
      const uses = impact.symbols.filter((use) => !BRINGS_NAME.test(use.code))
      const isFirst = ({ name }: (typeof uses)[number], at: number) =>
        uses.slice(0, at).filter((earlier) => earlier.name === name).length < MOST_USES
      return uses.filter(isFirst).map(({ name, why, line }): Lead => {
        const what = { removed: ' was removed', params: ' now takes other parameters', changed: '' }[why]
        return {
          label: `uses \`${name}\`${what && `; \`${name}\`${what}`}`,
          isCaller: true,
          find: () => [code.near(file, line, AROUND_USE)],
        }
      })
    })
}

/** Finds unchanged code that still reads a column which the change drops or renames. */
export async function droppedColumns({ code, files }: ReviewedChange): Promise<Lead[]> {
  const changed = new Set(files.order)
  const names = new Set<string>()
  let seen = 0
  for (const { lines } of files.order.flatMap((path) => files.hunks.get(path) ?? [])) {
    for (const { t, text } of lines) {
      if (++seen % LINES_AT_ONCE === 0) await turn()
      const name = t === ' ' ? undefined : droppedColumn(text)
      if (name && name.length >= SHORTEST_COLUMN) names.add(name)
    }
  }
  return [...names].map((name) => ({
    label: `still reads \`${name}\`, which this change drops or renames`,
    isCaller: true,
    async find() {
      const reads = (await code.linesWith(name)).filter(({ path }) => !changed.has(path) && !notShipped(path))
      return reads
        .slice(0, MOST_READS)
        .map(({ path, line }) => ({ file: path, from: line - AROUND_READ, to: line + AROUND_READ }))
    },
  }))
}

export function droppedColumn(line: string): string | undefined {
  if (!MAY_DROP.test(line)) return undefined
  for (const pattern of DROPPED) {
    const [, name] = pattern.exec(line) ?? []
    if (name) return name
  }
  return undefined
}

/** Finds code that still uses a function which the change removes, even without an import. */
export async function removedFunctions({ code, files }: ReviewedChange): Promise<Lead[]> {
  const removed = new Set<string>()
  for (const path of codeFiles(files)) {
    if (removed.size >= MOST_REMOVED) break
    await turn()
    const gone = (files.hunks.get(path) ?? [])
      .flatMap((hunk) => functionsOf(lineText({ hunks: [hunk] }, '-').join('\n'), path))
      .map(({ name }) => memberName(name))
      .filter((name) => name.length >= SHORTEST_REMOVED)
    if (gone.length === 0) continue
    const left = new Set(code.spansOf(path).map(({ name }) => memberName(name)))
    for (const name of gone) if (!left.has(name)) removed.add(name)
  }
  return [...removed].slice(0, MOST_REMOVED).map((name) => ({
    label: `still uses \`${name}\`, which this change removes`,
    isCaller: true,
    async find() {
      if ((await code.definitionsOf(name, 1)).length > 0) return []
      const uses = (await code.linesWith(name)).filter(({ path, text }) => !notShipped(path) && !IMPORT.test(text))
      return uses.slice(0, MOST_USES).map(({ path, line }) => code.near(path, line, AROUND_USE))
    },
  }))
}
