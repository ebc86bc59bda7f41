import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { dirname, join as joinPath } from 'node:path/posix'
import { setImmediate as turn } from 'node:timers/promises'
import { groupBy } from '../../../../common/group-by.ts'
import type { DiffHunk, DiffLine } from '../../../../common/records/diff.ts'
import type { EntryDefinition } from '../../../packs/contract.ts'
import { writtenRoutes } from '../../../packs/program/written-routes.ts'
import { appliesTo, ENTRIES, languageOf, lineAt, PROGRAMS } from '../../../packs/registry.ts'
import { notShipped } from '../../files/shipped.ts'
import type { Lines, Span } from './code-search.ts'
import { codeFiles, type Lead, type ReviewedChange } from './excerpts.ts'

const WHOLE_FUNCTION = 60
const AROUND_EDIT = 15
const MOST_ABOVE = 5
const AROUND_REGISTRATION = 5
const MOST_CALLS = 4
const BEGINNING = 30
// Names of checks. They decide most reports, so calls of them come first.
const CHECKS =
  /[aA]uth|[pP]ermi|[aA]ccess|[aA]llow|[oO]wner|[vV]alid|[vV]erif|[cC]heck|[aA]ssert|[rR]equire|(?<![a-z])(?:can|is)[A-Z_]/
const MOST_CANDIDATES = 12
const LONGEST_ENTRY = 40
const ABOVE_ENTRY = 5

/** Finds the functions that the change edits, if the diff doesn't show them in full. */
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

/** Finds the functions that a hunk edits but doesn't show in full. Of long ones, returns the lines around the hunk. */
export function editedFunctions(lines: readonly string[], spans: readonly Span[], hunk: DiffHunk): Span[] {
  const shown = hunk.lines.flatMap(({ newNo }) => newNo ?? [])
  const [first = 0, last = 0] = [shown[0], shown.at(-1)]
  const changed = changedPlaces(hunk)
  return spans.flatMap((span, at) => {
    const { name, from, to } = span
    if (holds(hunk, span) || !changed.some((line) => from <= line && line <= to)) return []
    return to - from > WHOLE_FUNCTION
      ? { name, from: Math.max(from, first - AROUND_EDIT), to: Math.min(to, last + AROUND_EDIT) }
      : { name, from: headOf(lines, from, spans[at - 1]?.from), to }
  })
}

/** Returns the numbers of the changed lines. Removed lines have the number of the line that follows them. */
function changedPlaces({ lines }: DiffHunk): number[] {
  return lines.flatMap(({ t, text }, at) => {
    if (t === ' ' || !text.trim()) return []
    return (lines.slice(at).find(({ newNo }) => newNo) ?? lines.findLast(({ newNo }) => newNo))?.newNo ?? []
  })
}

/** Returns the line of a function's first decorator. Decorators may contain the route, or who may call it. */
function headOf(lines: readonly string[], from: number, previous = 0): number {
  let head = from
  for (let line = from - 1; line > Math.max(previous, from - 1 - MOST_ABOVE) && lines[line - 1]!.trim(); line--)
    if (/^\s*@/.test(lines[line - 1]!)) head = line
  return head
}

/** Finds where entry points are registered whose code is in another file. */
export function registrations({ analysis, files }: ReviewedChange): Lead[] {
  const changed = new Set(files.order)
  return analysis.entries
    .filter(({ file, implFile }) => implFile && implFile !== file && (changed.has(file) || changed.has(implFile)))
    .map(({ key, file, line }) => ({
      label: `where ${key} is registered`,
      find: () => [{ file, from: line - AROUND_REGISTRATION, to: line + AROUND_REGISTRATION }],
    }))
}

/** Finds the functions that are called in the changed hunks, checks first. */
export function calledFunctions({ code, files }: ReviewedChange): Lead[] {
  const label = 'called by the change · '
  return codeFiles(files).map((path) => ({
    label,
    async find() {
      const hunks = files.hunks.get(path) ?? []
      const calledBy = async (sign: DiffLine['t']) => {
        const called = new Map<string, Span & Lines>()
        for (const { lines } of hunks) {
          const piece = lines.flatMap(({ t, text }) => (t === sign ? text : [])).join('\n')
          const line = lines.findLast(({ newNo }) => newNo)?.newNo
          for (const each of await code.calledBy(path, piece, line)) called.set(`${each.file}:${each.name}`, each)
        }
        return called
      }
      const [now, before, around] = [await calledBy('+'), await calledBy('-'), await calledBy(' ')]
      return [...new Map([...now, ...before, ...around])]
        .filter(([, { file, ...span }]) => !(files.hunks.get(file) ?? []).some((hunk) => holds(hunk, span)))
        .sort(([, a], [, b]) => Number(CHECKS.test(b.name)) - Number(CHECKS.test(a.name)))
        .slice(0, MOST_CALLS)
        .map(([place, { file, name, from, to }]) => ({
          // A removed check must not look as if it were still made.
          label: `${now.has(place) || around.has(place) ? label : 'no longer called here · '}\`${name}\``,
          file,
          from,
          to: Math.min(to, from + BEGINNING - 1),
        }))
    },
  }))
}

/** Whether a hunk shows a function in full. */
function holds({ lines }: DiffHunk, { from, to }: Pick<Span, 'from' | 'to'>): boolean {
  const shown = lines.flatMap(({ newNo }) => newNo ?? [])
  return shown[0]! <= from && to <= shown.at(-1)!
}

/** Finds an unchanged entry point in each folder with a changed one, since both may need the same checks. */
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

function definitionsIn(text: string, path: string): Pick<EntryDefinition, 'line' | 'defLine' | 'end' | 'wholeFile'>[] {
  const { id } = languageOf(path)
  const declared = ENTRIES.filter((rule) => appliesTo(rule, id)).flatMap((rule) => rule.find(text, path))
  const routes = PROGRAMS[id] ? writtenRoutes(PROGRAMS[id].translate(text, path)) : []
  const added = routes.map(({ from, to }) => ({ line: lineAt(text, from), end: lineAt(text, to) + 1 }))
  return [...declared, ...added].sort((a, b) => a.line - b.line)
}

/** Returns an entry point that the change doesn't edit, from the same file or else from its folder. */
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
    const definitions = text ? definitionsIn(text, path) : []
    const starts = definitions.map(({ line }) => line)
    for (const { line, defLine = line, end = Number.POSITIVE_INFINITY, wholeFile } of definitions) {
      // In a router, an entry point ends where the next one begins.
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
