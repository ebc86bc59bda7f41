import type { Expression, Span } from './code.ts'
import type { Call } from './language.ts'
import { ClassValue, FunctionValue, Library, type Origin, Thing, type Value } from './values.ts'

export const contains = (outer: Span, inner: Span) => outer.from <= inner.from && inner.to <= outer.to

export function originOf(value: Value): Origin | undefined {
  return value instanceof Thing ||
    value instanceof FunctionValue ||
    value instanceof ClassValue ||
    value instanceof Library
    ? value.origin
    : undefined
}

/** Remembers where the code names a value for the first time. */
export function withOrigin(value: Value, place: () => Origin): Value {
  if (value instanceof Thing) value.origin ??= place()
  else if (value instanceof FunctionValue && !value.origin) {
    const named = new FunctionValue(value.code, value.scope, value.self, place(), value.owner)
    if (value.madeBy) named.madeBy = value.madeBy
    return named
  } else if (value instanceof ClassValue && !value.origin) return value.namedAt(place())
  else if (value instanceof Library && !value.origin) return new Library(value.name, place())
  return value
}

/** Returns the place in other code that gives a function to a wrapper, which then adds a route with middleware around it. */
export function givenFunction(value: Value, call: Call, levels = 4): Origin | undefined {
  if (levels === 0 || !(value instanceof Thing || value instanceof FunctionValue)) return undefined
  for (const { value: given } of value.madeBy?.given ?? []) {
    const origin = given instanceof FunctionValue ? given.origin : undefined
    if (origin && !(origin.file === call.file && contains(call.code, origin.code))) return origin
    const found = given === value ? undefined : givenFunction(given, call, levels - 1)
    if (found) return found
  }
  return undefined
}

/** Returns the argument of a call that contains the code of a value. */
export function argumentWith(code: Expression, origin: Origin | undefined): Expression | undefined {
  if (!origin) return undefined
  return code.is === 'call' ? code.given.find(({ value }) => contains(value, origin.code))?.value : origin.code
}
