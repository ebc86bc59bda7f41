import { addTo, groupBy } from '../../../common/group-by.ts'
import { keeping, once, oncePer } from '../../../common/once.ts'
import type { DiffHunk, DiffLine } from '../../../common/records/diff.ts'
import { quoted } from '../../packs/contract.ts'
import { functionsOf, languageOf } from '../../packs/registry.ts'
import { type ChangedFile, type Run, reviewedCode } from '../reading/run.ts'
import { type Body, bodiesOf, endOfBody, startWithDecorators } from '../text/bodies.ts'
import { textBefore } from '../text/docstrings.ts'
import { ignoringNone, newOptions } from '../text/new-options.ts'
import { haveSameEffect } from '../text/same-effect.ts'
import type { Option } from '../text/token-ranges.ts'
import { bareCode } from './bare-code.ts'

/** The old name of each declaration that the change renames, by its new name. */
export type Renamed = ReadonlyMap<string, string>

const DECLARES = [
  // Not inside of functions, because other code can't use these variables.
  /^(?:export\s+)?(?:const|let|var)\s+([\w$]+)/,
  // `orders = Blueprint("orders", __name__)`
  /^([a-zA-Z_]\w*)\s*=(?![=>])/,
  // `def place(`, `func (s *Store) Place(`
  /^\s*(?:(?:export|default|async|abstract)\s+)*(?:def|class|function\*?|func(?:\s*\([^()]*\))?|type|interface|enum)\s+([\w$]+)/,
  // `private place(`, `place(order: Order) {`
  /^\s*(?:(?:async|public|private|protected|static|abstract)\s+)+([\w$]+)[<(]/,
  /^\s*([\w$]+)\([^()]*\)[^()]*\{$/,
]

/** Returns the name of the function or value that a line declares. */
export const declaredOn = (line: string): string | undefined =>
  DECLARES.reduce<string | undefined>((name, form) => name ?? form.exec(line)?.[1], undefined)

const renames = new WeakMap<Run['findings'], () => Renamed>()

/** Returns a function for use in findings. */
export function renamedBy(run: Pick<Run, 'reviewed' | 'findings' | 'seeChange'>) {
  const { findings, seeChange } = run
  const before = renames.get(findings)
  if (before) return before
  const all = findings.source('renamed', () =>
    reviewedCode(run)
      .flatMap((file) =>
        findings.keep(`renamed ${file.path}`, () => {
          seeChange(file.path)
          return renamedIn(file)
        }),
      )
      .join('\n'),
  )
  // Always the same object, because comparisons of functions are cached for it.
  const parse = keeping(
    (names) => new Map(Array.from(names.matchAll(/(\S+) (\S+)/g), ([, name = '', old = '']) => [name, old])),
  )
  const find = () => parse(all(''))
  renames.set(findings, find)
  return find
}

/** Returns the new and the old name of each renamed declaration, separated by a space. */
function renamedIn({ path, content, hunks }: ChangedFile): string[] {
  const declared = (side: DiffLine['t']) =>
    hunks
      .flatMap(({ lines }) => lines.filter(({ t }) => t === side))
      .flatMap(({ text, oldNo, newNo }) => {
        const name = declaredOn(text)
        const form = name && text.replace(new RegExp(`(?<![\\w$])${quoted(name)}(?![\\w$])`), '')
        return name && form ? [{ name, form, line: (side === '-' ? oldNo : newNo) ?? 1 }] : []
      })
  const removed = declared('-')
  if (removed.length === 0) return []
  const [was, is] = [groupBy(removed, ({ form }) => form), groupBy(declared('+'), ({ form }) => form)]
  const words = once(() => new Set(bareCode(path, content).match(/[\w$]+/g)))
  const texts = once(() => [textBefore(content, hunks).split('\n'), content.split('\n')] as const)
  const found = [...is].flatMap(([form, now]) => {
    const before = was.get(form) ?? []
    if (before.length !== now.length) return []
    return now.flatMap(({ name, line }, at) => {
      const old = before[at]!
      return old.name !== name && !words().has(old.name)
        ? { name, old: old.name, lines: [old.line, line] as const }
        : []
    })
  })
  const names = new Map(found.map(({ name, old }) => [name, old]))
  const isSame = ({ lines }: (typeof found)[number]) => {
    const [earlier = '', later = ''] = texts().map((text, side) =>
      codeOfBody(text, { name: '', line: lines[side]!, end: endOfBody(text, lines[side]!) }),
    )
    return doTheSame(path, [earlier], [later], names)
  }
  return found.filter(isSame).map(({ name, old }) => `${name} ${old}`)
}

/** Whether a line declares a function or value that only got another name. */
export const declaresRenamed = (line: string, renamed: Renamed): boolean => renamed.has(declaredOn(line) ?? '')

// By both versions of a function, because several steps of an analysis compare the same ones.
const comparisons = oncePer((_: Renamed) => new Map<string, boolean>())

function doesTheSame(path: string, was: string, is: string, renamed: Renamed): boolean {
  const { id } = languageOf(path)
  const known = comparisons(renamed)
  const key = [id, was, is].join('\0')
  const isSame = known.get(key) ?? haveSameEffect(was, is, id, (old, name) => renamed.get(name) === old)
  known.set(key, isSame)
  return isSame
}

/** Whether the functions with a name do the same as those with its old name. */
export const doTheSame = (path: string, was: readonly string[], is: readonly string[], renamed: Renamed): boolean =>
  was.length === is.length && was.every((code, at) => doesTheSame(path, code, is[at]!, renamed))

export const codeOfBody = (lines: readonly string[], { line, end }: Body): string =>
  lines.slice(startWithDecorators(lines, line) - 1, end - 1).join('\n')

// The line on which a function's parameters end
const HEAD = /\)[^()\n]*(?:[:{]|=>)[ \t]*$/m

/** Returns the new options of a function in `text`, if it only changed for the callers that pass them. */
export function optionsOf(
  path: string,
  was: string,
  is: string,
  renamed: Renamed,
  text: string,
): readonly Option[] | undefined {
  const { 0: found = '', index = 0 } = HEAD.exec(was) ?? {}
  if (found && is.startsWith(was.slice(0, index + found.length))) return undefined
  return newOptions(was, is, languageOf(path).id, (old, name) => renamed.get(name) === old, ignoringNone(text))
}

/** Returns whether a function or its decorators contain one of these lines. */
function bodiesWith(lines: readonly string[], numbers: readonly (number | undefined)[]): (body: Body) => boolean {
  const marks = new Uint8Array(1 + numbers.reduce<number>((most, line = 0) => Math.max(most, line), 0))
  for (const line of numbers) if (line) marks[line] = 1
  return ({ line, end }) => {
    const next = marks.indexOf(1, startWithDecorators(lines, line))
    return next !== -1 && next < end
  }
}

/** Whether the lines from `start` to before `end` do the same as the ones that they replace. */
export function areRefactored(
  { path, content, hunks }: Pick<ChangedFile, 'path' | 'content' | 'hunks'>,
  renamed: Renamed,
  start: number,
  end: number,
): boolean {
  const added = new Set<number>()
  const removed = new Map<number, string[]>()
  for (const { newStart, lines } of hunks) {
    // A hunk without lines starts after the line with its number.
    let next = lines.some(({ t }) => t !== '-') ? newStart : newStart + 1
    let gone: string[] = []
    const place = (from: number) => {
      // Several edited lines replace each other in order.
      const isReplaced = gone.length === next - from
      for (const [at, text] of gone.entries()) addTo(removed, isReplaced ? from + at : from, text)
      gone = []
    }
    let from = next
    for (const { t, text } of lines) {
      if (t === '-') gone.push(text)
      else if (t === '+') added.add(next++)
      else {
        place(from)
        from = ++next
      }
    }
    place(from)
  }
  const now = content.split('\n').slice(start - 1, end - 1)
  const before = now.flatMap((text, at) => [
    ...(removed.get(start + at) ?? []),
    ...(added.has(start + at) ? [] : [text]),
  ])
  return doTheSame(path, [before.join('\n')], [now.join('\n')], renamed)
}

interface Refactored {
  /** The diff, with functions that do the same as before as unchanged lines. */
  hunks: readonly DiffHunk[]
  /** By function name: the new options of functions that only changed for the callers that pass them. */
  options: ReadonlyMap<string, readonly Option[]>
}

/**
 * Looks for refactored functions in a diff. Their declarations remain in it if they were renamed, because the name may be
 * the method of a route.
 */
export function withoutRefactored(
  { path, content, hunks: all, fns }: Pick<ChangedFile, 'path' | 'content' | 'hunks' | 'fns'>,
  hunks: readonly DiffHunk[],
  renamed: Renamed,
): Refactored {
  const edited = hunks.flatMap(({ lines }) => lines.filter(({ t }) => t !== ' '))
  const options = new Map<string, readonly Option[]>()
  if (edited.length === 0 || fns.length === 0) return { hunks, options }
  const [before, after] = [textBefore(content, all).split('\n'), content.split('\n')]
  const old = bodiesOf(before, functionsOf(before.join('\n'), path))
  if (old.length === 0) return { hunks, options }
  const now = bodiesOf(after, fns)
  const isWithin = (lines: readonly string[], { line, end, name }: Body, other: Body, at = 0) =>
    startWithDecorators(lines, line) <= at && at < end && (at !== line || name === other.name)
  const [byOldName, byName] = [groupBy(old, ({ name }) => name), groupBy(now, ({ name }) => name)]
  const wasEdited = bodiesWith(
    before,
    edited.map(({ oldNo }) => oldNo),
  )
  const isEdited = bodiesWith(
    after,
    edited.map(({ newNo }) => newNo),
  )
  const same: [Body, Body][] = []
  for (const body of now) {
    const were = byOldName.get(body.name) ?? byOldName.get(renamed.get(body.name) ?? '') ?? []
    const namesakes = byName.get(body.name)!
    const was = were[namesakes.indexOf(body)]
    if (!was || namesakes.length !== were.length || !(isEdited(body) || wasEdited(was))) continue
    const [earlier, later] = [codeOfBody(before, was), codeOfBody(after, body)]
    if (doTheSame(path, [earlier], [later], renamed)) same.push([was, body])
    const found = namesakes.length === 1 ? optionsOf(path, earlier, later, renamed, content) : undefined
    if (found) options.set(body.name, found)
  }
  if (same.length === 0) return { hunks, options }
  const left = hunks.map((hunk) => ({
    ...hunk,
    lines: hunk.lines.flatMap((line): DiffLine[] => {
      if (line.t === '-') return same.some(([was, is]) => isWithin(before, was, is, line.oldNo)) ? [] : [line]
      return line.t === '+' && same.some(([was, is]) => isWithin(after, is, was, line.newNo))
        ? [{ ...line, t: ' ' }]
        : [line]
    }),
  }))
  return { hunks: left, options }
}
