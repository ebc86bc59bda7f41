import { type PathText, Text, Thing, type Value } from './values.ts'

const LONGEST_TEXT = 5000
const LONGEST_CHAIN = 1000

/** Computes the values whose code only runs when something needs them. */
export class LazyValues {
  /** Runs code while an expression is evaluated. */
  readonly #apart: <T>(run: () => T) => T

  constructor(apart: <T>(run: () => T) => T) {
    this.#apart = apart
  }

  force(value: Value): Value {
    let found = value
    let passed: Set<Value> | undefined
    while (found instanceof Thing && found.later) {
      const { later } = found
      found.later = undefined
      const made = this.#apart(later)
      // Values can lead to each other, or to new ones without an end.
      if (passed?.has(made) || passed?.size === LONGEST_CHAIN) return found
      passed ??= new Set()
      passed.add(found)
      // Code that has the thing already must see the value, too.
      if (made !== found) found.later = () => made
      found = made
    }
    return found
  }

  whenNeeded(values: readonly Value[], compute: () => Value): Value {
    if (!values.some((value) => value instanceof Thing && value.later)) return compute()
    const result = new Thing()
    result.later = compute
    return result
  }

  textOf(value: Value | undefined): PathText | undefined {
    if (value === undefined) return undefined
    const found = this.force(value)
    if (typeof found === 'string') return found
    if (found instanceof Text)
      return found.parts.every((part) => typeof part === 'string') ? found.parts.join('') : found
    if (typeof found === 'number') return `${found}`
    return found instanceof Thing ? new Text([found]) : undefined
  }

  join(parts: readonly Value[], between?: Value): PathText {
    const all: (string | Thing)[] = []
    let length = 0
    for (const part of between === undefined ? parts : parts.flatMap((part, at) => (at > 0 ? [between, part] : part))) {
      const text = this.textOf(part) ?? ''
      for (const piece of text instanceof Text ? text.parts : [text]) {
        length += typeof piece === 'string' ? piece.length : 1
        // Texts that contain each other grow exponentially.
        if (length > LONGEST_TEXT) return new Text(all)
        all.push(piece)
      }
    }
    return all.every((part) => typeof part === 'string') ? all.join('') : new Text(all)
  }
}
