/*
 * Evaluates operators and conditions on values that may be unknown. `truth` and `operate` return
 * undefined when the answer depends on something unknown, and `operate` builds its logical
 * operators on `truth`. `bestOf` picks one of several possible results.
 */
import type { Operator } from './code.ts'
import { FunctionValue, Library, List, Text, Thing, type Value } from './values.ts'

export function truth(value: Value): boolean | undefined {
  // A `Text` is unknown too, which is why `asDefault` wraps strings in one.
  if (value instanceof Thing || value instanceof Text || value instanceof Library) return undefined
  // A list counts as true even when it is empty, unlike 0, '' and null.
  return value instanceof List || !!value
}

/** Returns the last value that isn't empty: others are returned with an error. Both true and false are unknown. */
export function bestOf(values: readonly Value[]): Value | undefined {
  if (values.includes(true) && values.includes(false)) return new Thing()
  // A tuple is judged by its first item, so a null returned together with an error is empty.
  const isEmpty = (value: Value | undefined): boolean =>
    value === undefined ||
    value === null ||
    value === '' ||
    value === false ||
    (value instanceof List && (value.items.length === 0 || (!!value.isTuple && isEmpty(value.items[0]))))
  const isUnknown = (value: Value) => value instanceof Thing && !value.router && !value.type && value.fields.size === 0
  const all = values.filter((value) => !isEmpty(value))
  // For '/a', an unknown value and null, this gives '/a': null is dropped and the unknown value
  // passed over. If all are empty, the last one is returned.
  return all.findLast((value) => !isUnknown(value)) ?? all.at(-1) ?? values.at(-1)
}

/** Returns the default of a setting, which conditions can't rely on. */
export function asDefault(value: Value): Value {
  return typeof value === 'string' ? new Text([value]) : typeof value === 'boolean' ? new Thing() : value
}

/** Whether a value is certainly not null. */
const isObject = (value: Value) =>
  value instanceof FunctionValue || (value instanceof Thing && !!(value.router || value.isRecord))

const isPlain = (value: Value) => value === null || typeof value !== 'object'

export function operate(operator: Operator, left: Value, right: Value): boolean | undefined {
  switch (operator) {
    case '==':
    case '!=':
      if (isPlain(left) && isPlain(right)) return (left === right) === (operator === '==')
      // Null differs from a value that is certainly an object, so `!=` is true and `==` false.
      // Other pairs stay undecided.
      return (left === null && isObject(right)) || (right === null && isObject(left)) ? operator === '!=' : undefined
    case '>':
      return typeof left === 'number' && typeof right === 'number' ? left > right : undefined
    case '!': {
      const value = truth(left)
      return value === undefined ? undefined : !value
    }
    case '&&':
      // One side known to be false decides, even if the other is unknown.
      return truth(left) === false || truth(right) === false ? false : truth(left) && truth(right)
    case '||':
      // If the left side is unknown, only a true right side decides.
      return truth(left) || truth(right) ? true : (truth(left) ?? undefined) === false ? truth(right) : undefined
    case 'in':
      if (right instanceof List)
        return right.items.every(isPlain) && isPlain(left) ? right.items.includes(left) : undefined
      if (right instanceof Thing) return right.isRecord && typeof left === 'string' ? right.fields.has(left) : undefined
      return typeof right === 'string' && typeof left === 'string' ? right.includes(left) : undefined
    default:
      return undefined
  }
}
