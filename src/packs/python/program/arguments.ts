import type { Expression } from '../../program/code.ts'
import type { Given, Interpreter } from '../../program/language.ts'
import { isText, itemsIn, Library, type PathText, Text, Thing, type Value } from '../../program/values.ts'

/** Returns the known result of a function in a library. */
export const madeBy = (name: string): Thing => new Thing(name, new Library(name))

/** Returns the name of a function or a class in the code that names or calls it, such as a decorator. */
export function nameOf(code: Expression | undefined): string {
  if (code?.is === 'call') return nameOf(code.callee)
  return code?.is === 'name' || code?.is === 'member' ? code.name : ''
}

/** Finds an argument by one of its names, or else by its position. */
export function argumentOf(given: readonly Given[], names: string, position = -1): Given | undefined {
  const all = names.split(' ')
  return (
    given.find(({ name }) => name !== undefined && all.includes(name)) ??
    (position === -1 ? undefined : given.filter(({ name }) => name === undefined)[position])
  )
}

export function valueGiven(run: Interpreter, given: readonly Given[], names: string, position = -1): Value | undefined {
  const found = argumentOf(given, names, position)
  return found && run.force(found.value)
}

/** Returns a text, also if it is unknown. Other values aren't one. */
export function textFrom(run: Interpreter, value: Value | undefined): PathText | undefined {
  if (value === undefined) return undefined
  const found = run.force(value)
  if (isText(found) || typeof found === 'number') return run.textOf(found)
  if (found instanceof Library) return new Text([new Thing(found.name.replace(/.*\./, ''))])
  return found instanceof Thing && !found.router && !found.type && found.fields.size === 0
    ? new Text([found])
    : undefined
}

/** Returns the known texts in a value or a list. */
export function textsIn(run: Interpreter, value: Value | undefined): string[] {
  const items = itemsIn(run.force(value ?? null)).map((item) => run.force(item))
  return items.filter((item) => typeof item === 'string')
}

/** Changes a text as a whole, although parts of it may be unknown. */
export function converted(text: PathText, convert: (text: string) => string): PathText {
  if (typeof text === 'string') return convert(text)
  const marked = text.parts.map((part, index) => (typeof part === 'string' ? part : `\uE000${index}\uE001`)).join('')
  const pieces = convert(marked).split(/\uE000(\d+)\uE001/)
  return new Text(pieces.flatMap((piece, index) => (index % 2 === 1 ? text.parts[Number(piece)]! : piece || [])))
}
