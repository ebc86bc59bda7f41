import { groupBy } from '../../../common/group-by.ts'
import type { DiffHunk } from '../../../common/records/diff.ts'
import type { EffectOp } from '../../../common/records/findings.ts'

/** Marks each removed effect that an added one replaces in place, and the added one. */
export function markEdited(ops: readonly EffectOp[], hunks: readonly DiffHunk[]): EffectOp[] {
  const editAt = editsIn(hunks)
  const sameEffect = ({ change, line, verb, target }: EffectOp) =>
    `${editAt.get(`${change} ${line}`)} ${verb} ${target}`
  const added = groupBy(
    ops.filter(({ change }) => change === 'added'),
    sameEffect,
  )
  const edited = new Set<EffectOp>()
  for (const was of ops) {
    const is = was.change === 'removed' ? added.get(sameEffect(was))?.shift() : undefined
    if (is) edited.add(was).add(is)
  }
  return ops.map((op) => (edited.has(op) ? { ...op, isEdited: true } : op))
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
