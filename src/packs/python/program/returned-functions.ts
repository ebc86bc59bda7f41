import type { Call, Given } from '../../program/language.ts'
import { Library, Thing, type Value } from '../../program/values.ts'

type Run = (given: readonly Given[], call: Call) => Value

/** The functions that libraries return, such as decorators. */
export class ReturnedFunctions {
  readonly #functions = new WeakMap<Thing, Run>()

  create(name: string, run: Run): Thing {
    const made = new Thing(name, new Library(name))
    this.#functions.set(made, run)
    return made
  }

  /** Returns a decorator that adds a route for a handler. */
  decorator(add: (handler: Given, call: Call) => void, name: string): Thing {
    return this.create(name, ([handler], call) => {
      if (handler) add(handler, call)
      return handler?.value ?? null
    })
  }

  /** Returns undefined for other values. */
  call(fn: Thing, given: readonly Given[], call: Call): Value | undefined {
    return this.#functions.get(fn)?.(given, call)
  }
}
