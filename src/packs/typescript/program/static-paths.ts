/*
 * Builds the paths of the library `static-path` as things whose type is a library named by `PATH`,
 * which is how later calls on them are recognized. A nested path starts from the `pattern` field
 * of the one above it.
 */
import type { Given, Interpreter } from '../../program/language.ts'
import { Library, Thing, type Value } from '../../program/values.ts'

const PATH = 'static-path.path'

/** `path('/shops')`; returns undefined for other functions. */
export function staticPath(run: Interpreter, name: string, [first]: readonly Given[]): Thing | undefined {
  return name === PATH && first ? pathWith(run, [first.value]) : undefined
}

/** `shops.path('orders')`, `orders({ id })`; returns undefined if the value isn't a path of this library. */
export function belowStaticPath(
  run: Interpreter,
  on: Value,
  name: string,
  [first]: readonly Given[],
): Value | undefined {
  if (!(on instanceof Thing && on.type instanceof Library && on.type.name === PATH)) return undefined
  const pattern = on.fields.get('pattern') ?? ''
  // An empty name means that the path itself is called, as in `orders({ id })`; its arguments
  // aren't filled in.
  if (name === '') return pattern
  return name === 'path' && first ? pathWith(run, [pattern, '/', first.value]) : undefined
}

function pathWith(run: Interpreter, parts: readonly Value[]): Thing {
  const path = new Thing('path', new Library(PATH))
  path.fields.set('pattern', run.join(parts))
  return path
}
