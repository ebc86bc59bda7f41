import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { dirname, join as joinPath } from 'node:path/posix'
import { setImmediate as turn } from 'node:timers/promises'
import { groupBy } from '../../../../common/group-by.ts'
import type { DiffHunk } from '../../../../common/records/diff.ts'
import { fileId } from '../../../analysis/reading/map.ts'
import { once } from '../../../base/once.ts'
import { appliesTo, ENTRIES, languageOf } from '../../../packs/registry.ts'
import { memberName } from '../../../packs/shared/member-name.ts'
import { lineText } from '../../files/file-kinds.ts'
import { notShipped } from '../../files/shipped.ts'
import { isCalled, type Lines, type Span } from './code-search.ts'
import { codeFiles, type Lead, type ReviewedChange } from './excerpts.ts'

const WHOLE_FUNCTION = 60
const AROUND_EDIT = 15
const MOST_ABOVE = 5
const AROUND_REGISTRATION = 5
const MOST_CALLS = 4
const BEGINNING = 6
const BEGINNING_WITH_EFFECT = 30
const MOST_CANDIDATES = 12
const LONGEST_ENTRY = 40
const ABOVE_ENTRY = 5

/** The functions that the change edits, where the diff doesn't show them whole. */
export function aroundEdits(change: ReviewedChange): Lead[] {
  const { code, files } = change
  const label = 'function around the change · '
  const edited = codeFiles(files).filter((path) => !files.added.has(path))
  return edited.map((file) => ({
    label,
    find: () =>
      (files.hunks.get(file) ?? [])
        .flatMap((hunk) => editedFunctions(code.linesOf(file), code.spansOf(file), hunk))
        .map(({ name, ...lines }) => ({ label: `${label}\`${name}\``, file, ...lines })),
  }))
}

/** What to show of the functions that a hunk adds lines to and doesn't hold whole: of a long one, what lies around the hunk. */
export function editedFunctions(lines: readonly string[], spans: readonly Span[], hunk: DiffHunk): Span[] {
  const shown = hunk.lines.flatMap(({ newNo }) => newNo ?? [])
  const [first = 0, last = 0] = [shown[0], shown.at(-1)]
  const added = hunk.lines.flatMap(({ t, text, newNo }) => (t === '+' && text.trim() && newNo ? newNo : []))
  return spans.flatMap((span, at) => {
    const { name, from, to } = span
    const isWhole = first <= from && to <= last
    if (isWhole || !added.some((line) => from <= line && line <= to)) return []
    return to - from > WHOLE_FUNCTION
      ? { name, from: Math.max(from, first - AROUND_EDIT), to: Math.min(to, last + AROUND_EDIT) }
      : { name, from: headOf(lines, from, spans[at - 1]?.from), to }
  })
}

/** The line where a function's decorators begin: they may tell its route, and who is allowed to call it. */
function headOf(lines: readonly string[], from: number, previous = 0): number {
  let head = from
  for (let line = from - 1; line > Math.max(previous, from - 1 - MOST_ABOVE) && lines[line - 1]!.trim(); line--)
    if (/^\s*@/.test(lines[line - 1]!)) head = line
  return head
}

/** Where entry points are declared whose code stands in another file. */
export function registrations({ analysis, files }: ReviewedChange): Lead[] {
  const changed = new Set(files.order)
  return analysis.entries
    .filter(({ file, implFile }) => implFile && implFile !== file && (changed.has(file) || changed.has(implFile)))
    .map(({ key, file, line }) => ({
      label: `where ${key} is registered`,
      find: () => [{ file, from: line - AROUND_REGISTRATION, to: line + AROUND_REGISTRATION }],
    }))
}

/** How functions of unchanged files begin that new lines call; more of those that have an effect. */
export function calledFunctions(change: ReviewedChange): Lead[] {
  const { code, analysis, files } = change
  const changed = new Set(files.order)
  const placeOf = (file: string, fn: string) => `${file}:${memberName(fn)}`
  const effects = new Set(analysis.viaServices.flatMap(({ file, ops }) => ops.map(({ fn }) => placeOf(file, fn))))
  const newLines = new Map(
    codeFiles(files).map((path) => [
      fileId(path),
      once(() => lineText({ hunks: [...(files.hunks.get(path) ?? [])] }, '+').join('\n')),
    ]),
  )
  return analysis.edges.flatMap(({ from, to, calls = [] }): Lead[] => {
    const added = newLines.get(from)
    const file = to.slice(fileId('').length)
    if (!added || to !== fileId(file) || changed.has(file) || notShipped(file)) return []
    const label = 'called by the change · '
    const find = () => {
      const names = new Set(calls.map((call) => call.to).filter((name) => isCalled(memberName(name), added())))
      return [...names].slice(0, MOST_CALLS).flatMap((name) => {
        const span = code.spansOf(file).find((each) => memberName(each.name) === memberName(name))
        const most = effects.has(placeOf(file, name)) ? BEGINNING_WITH_EFFECT : BEGINNING
        return span
          ? { label: `${label}\`${name}\``, file, from: span.from, to: Math.min(span.to, span.from + most - 1) }
          : []
      })
    }
    return [{ label, find }]
  })
}

/** An unchanged entry point beside each changed one: what it checks, the changed one may have to check too. */
export function siblingEntries(change: ReviewedChange): Lead[] {
  const changed = new Set(change.files.order)
  const entries = change.analysis.entries.filter(({ file }) => changed.has(file) && !notShipped(file))
  return [...groupBy(entries, ({ file }) => dirname(file))].map(([folder, [entry]]) => ({
    label: `another entry point in ${folder}/ (unchanged)`,
    async find() {
      const sibling = await siblingEntry(change, entry!.file)
      return sibling ? [{ ...sibling, from: sibling.from - ABOVE_ENTRY }] : []
    },
  }))
}

/** An entry point that the change leaves alone, in the same file or else in another one of its folder. */
async function siblingEntry({ code, files }: ReviewedChange, file: string): Promise<Lines | undefined> {
  const folder = dirname(file)
  const language = languageOf(file)
  const names = await readdir(join(code.worktree, folder)).catch(() => [])
  const others = names
    .sort()
    .map((name) => joinPath(folder, name))
    .filter((path) => !files.order.includes(path) && language.files.test(path) && !notShipped(path))
  const touched = (files.hunks.get(file) ?? []).flatMap(({ lines }) =>
    lines.flatMap(({ t, newNo }) => (t === '+' && newNo ? newNo : [])),
  )
  for (const path of [file, ...others].slice(0, MOST_CANDIDATES)) {
    await turn()
    const lines = code.linesOf(path)
    const text = lines.join('\n')
    const definitions = text
      ? ENTRIES.filter((rule) => appliesTo(rule, language.id)).flatMap((rule) => rule.find(text, path))
      : []
    const starts = definitions.map(({ line }) => line)
    for (const { line, defLine = line, end = Number.POSITIVE_INFINITY, wholeFile } of definitions) {
      // A router lists one after the other.
      const next = Math.min(...starts.filter((start) => start > line))
      const body = wholeFile ? undefined : code.around(path, defLine)
      const to = Math.min(
        lines.length,
        end - 1,
        next - 1,
        line + LONGEST_ENTRY - 1,
        body?.to ?? Number.POSITIVE_INFINITY,
      )
      const isTouched = path === file && touched.some((each) => line <= each && each <= to)
      if (!isTouched) return { file: path, from: line, to }
    }
  }
  return undefined
}
