import { effectFacts } from '../../../common/effect-kinds.ts'
import { groupBy } from '../../../common/group-by.ts'
import { once } from '../../../common/once.ts'
import type { DiffHunk, DiffLine } from '../../../common/records/diff.ts'
import type { EffectOp } from '../../../common/records/findings.ts'
import { quoted } from '../../packs/contract.ts'
import { functionsOf } from '../../packs/registry.ts'
import { memberName } from '../../packs/shared/member-name.ts'
import type { ChangedFile } from '../reading/run.ts'
import { bodiesAround, bodiesOf } from '../text/bodies.ts'
import { textBefore } from '../text/docstrings.ts'
import { codeWithoutForm, linesOn } from '../text/edits.ts'

/** Marks each removed effect that an added one replaces in place, and the added one. */
export function markEdited(ops: readonly EffectOp[], hunks: readonly DiffHunk[]): EffectOp[] {
  const editAt = editsIn(hunks)
  const [edited, pair] = pairing(ops)
  const editOf = ({ change, line }: EffectOp) => editAt.get(`${change} ${line}`)
  pair((op) => `${editOf(op)} ${effectOf(op)}`)
  // With another constant or another HTTP library, the event or the host may still be the same.
  for (const side of ['removed', 'added'])
    pair((op) => (isMessage(op) && (op.change !== side || !isNamed(op)) ? `${editOf(op)} ${op.kind}` : undefined))
  return withEdited(ops, edited)
}

const effectOf = ({ verb, target }: EffectOp): string => `${verb} ${target}`

const isMessage = ({ kind }: EffectOp): boolean => /^(?:cache|event|external)$/.test(kind)

/** Whether the code of a message contains its name or host, and not only a constant for it. */
function isNamed({ kind, target, code }: EffectOp): boolean {
  const name = target.slice(target.indexOf(':') + 1).replace(/\*$/, '')
  return kind === 'external' ? target !== 'http:external' : /['"`]/.test(code[code.indexOf(name) - 1] ?? '')
}

/** Returns the set of edited effects, and a function that adds pairs of a removed and an added one with the same key. */
function pairing(ops: readonly EffectOp[]) {
  const edited = new Set(ops.filter(({ isEdited }) => isEdited))
  const pair = (keyOf: (op: EffectOp) => string | undefined) => {
    const left = groupBy(
      ops.filter((op) => !edited.has(op) && keyOf(op) !== undefined),
      ({ change }) => change,
    )
    const added = groupBy(left.get('added') ?? [], keyOf)
    for (const was of left.get('removed') ?? []) {
      const is = added.get(keyOf(was))?.shift()
      if (is) edited.add(was).add(is)
    }
  }
  return [edited, pair] as const
}

const withEdited = (ops: readonly EffectOp[], edited: ReadonlySet<EffectOp>): EffectOp[] =>
  ops.map((op) => (edited.has(op) && !op.isEdited ? { ...op, isEdited: true } : op))

const isSetting = ({ kind }: EffectOp): boolean => effectFacts(kind).reaches === 'setting'

/** Whether a change removes code that reads a setting, but not all of it. */
const isStillRead = (op: EffectOp, { content }: ChangedFile): boolean =>
  op.change === 'removed' &&
  isSetting(op) &&
  new RegExp(`(?<!\\w)${quoted(op.target.slice(op.target.indexOf(':') + 1))}(?!\\w)`).test(content)

/** Marks the effects that only moved: within a function, with their code, or between a function and one that it calls. */
export function markMoved(files: readonly ChangedFile[]): void {
  const ops = files.flatMap((file) => file.ops)
  const [edited, pair] = pairing(ops)
  const stillRead = files.flatMap((file) => file.ops.filter((op) => isStillRead(op, file)))
  for (const op of stillRead) edited.add(op)
  const sides = groupBy(
    ops.filter((op) => !edited.has(op)),
    effectOf,
  )
  const hasBoth = (same: readonly EffectOp[]) => same.some(({ change }) => change !== same[0]!.change)
  const left = new Set([...sides.values()].filter(hasBoth).flat())
  if (left.size === 0 && stillRead.length === 0) return
  const places = new Map(files.map((file) => [file.path, placesIn(file)]))
  const functionOf = ({ file, change, line, fn }: EffectOp) =>
    change === 'added' ? fn : places.get(file)!.functionBefore(line)
  const amongLeft = (keyOf: (op: EffectOp) => string | undefined) =>
    pair((op) => (left.has(op) ? keyOf(op) : undefined))
  // Code may read a setting any number of times.
  for (const op of left) if (isSetting(op)) edited.add(op)
  amongLeft((op) => {
    const fn = functionOf(op)
    return fn ? `${op.file} ${fn} ${effectOf(op)}` : undefined
  })
  amongLeft((op) => `${effectOf(op)} ${codeWithoutForm([op.code])}`)
  for (const was of left) {
    if (was.change !== 'removed' || edited.has(was)) continue
    const from = functionOf(was)
    const is = sides.get(effectOf(was))!.find((op) => {
      if (op.change !== 'added' || edited.has(op)) return false
      return places.get(was.file)!.startsCalling(op.fn) || places.get(op.file)!.stopsCalling(from)
    })
    if (is) edited.add(was).add(is)
  }
  for (const file of files) if (file.ops.some((op) => edited.has(op))) file.ops = withEdited(file.ops, edited)
}

const CALL = /(?<!\b(?:def|func|function)\s+)\b[\w$]+(?=\()/g

function placesIn({ path, content, hunks }: ChangedFile) {
  const bodies = once(() => {
    const before = textBefore(content, hunks)
    return bodiesOf(before.split('\n'), functionsOf(before, path))
  })
  const calls = (side: DiffLine['t']) =>
    once(() => {
      const lines = hunks.flatMap(({ lines }) => linesOn(lines, side)).join('\n')
      return new Set(Array.from(lines.matchAll(CALL), ([name]) => name))
    })
  const [added, removed] = [calls('+'), calls('-')]
  return {
    functionBefore: (line: number) => bodiesAround(bodies())(line).at(-1)?.name,
    startsCalling: (fn?: string | null) => !!fn && added().has(memberName(fn)),
    stopsCalling: (fn?: string | null) => !!fn && removed().has(memberName(fn)),
  }
}

/** Numbers the groups of adjacent changed lines, by line: "added 12". */
function editsIn(hunks: readonly DiffHunk[]): Map<string, number> {
  const edits = new Map<string, number>()
  let edit = 0
  for (const { lines } of hunks) {
    edit++
    for (const { t, newNo, oldNo } of lines) {
      if (t === ' ') edit++
      else edits.set(t === '+' ? `added ${newNo}` : `removed ${oldNo}`, edit)
    }
  }
  return edits
}
