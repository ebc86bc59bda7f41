/*
 * Lists the names that a statement or an assignment target affects, descending into blocks, loops
 * and nested patterns. Duplicates are kept, and other statements give an empty list.
 */
import type { Statement, Target } from './code.ts'

/** Returns the names that a statement declares or changes. */
export function namesDeclaredBy(statement: Statement): string[] {
  switch (statement.is) {
    case 'function':
    case 'class':
      return [statement.code.name]
    case 'assign':
      return namesIn(statement.to)
    case 'import':
      // The names behind `import *` aren't known here, so `*` stands for them.
      return statement.all ? ['*'] : [statement.whole ?? [], ...(statement.names ?? []).map(({ as }) => as)].flat()
    case 'branches':
      return statement.blocks.flat().flatMap(namesDeclaredBy)
    case 'loop':
      return statement.body.flatMap(namesDeclaredBy)
    // A call may change the object on which it is made, so the name at the start of the callee
    // counts.
    case 'run':
      // `ORDERS.append('new')`
      return statement.value.is === 'call' ? namesIn(statement.value.callee).slice(0, 1) : []
    default:
      return []
  }
}

/** Returns the names that a pattern or another target consists of. */
export function namesIn(target: Target): string[] {
  switch (target.is) {
    case 'name':
      return [target.name]
    case 'items':
      return target.items.flatMap((item) => (item ? namesIn(item) : []))
    case 'fields':
      return [...target.fields.flatMap(({ to }) => namesIn(to)), ...(target.rest === undefined ? [] : [target.rest])]
    case 'member':
    case 'item':
      // Setting `orders.list[0]` changes `orders`, so only the outermost object is named.
      return namesIn(target.of)
    default:
      return []
  }
}
