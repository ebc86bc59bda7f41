import type { Expression } from './code.ts'
import type { Call } from './language.ts'
import type { Value } from './values.ts'

const NO_CALL: Call = { file: '', code: { is: 'other', parts: [], from: -1, to: -1 } }

/** The state of running code that belongs to one function or module. */
class Frame {
  /** The entry of the table that is being evaluated. */
  row: Expression | undefined
  /** Set while code runs whose condition isn't known. */
  isUncertain = false
  readonly returned: Value[] = []
  yielded: Value[] = []
}

/** The functions that are running. */
export class Frames {
  readonly calls: Call[] = []
  current = new Frame()

  /** Runs code of another function or module while an expression is evaluated. */
  apart<T>(run: () => T): T {
    const outer = this.current
    this.current = new Frame()
    try {
      return run()
    } finally {
      this.current = outer
    }
  }

  /** Runs the code of a function. `call` is undefined if its callers aren't known. */
  within<T>(call: Call | undefined, run: () => T): T {
    this.calls.push(call ?? NO_CALL)
    try {
      return this.apart(run)
    } finally {
      this.calls.pop()
    }
  }
}
