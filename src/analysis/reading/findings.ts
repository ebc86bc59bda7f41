import { createDetacher } from '../../base/detached.ts'
import { LruCache } from '../../base/lru-cache.ts'

/** A question about the worktree or the change, with its answer. Findings stay valid while their answers are the same. */
interface Asked {
  source: string
  question: string
  answer: unknown
}

/** The dependencies of a finding. */
interface Grounds {
  asked: readonly Asked[]
  /** The dependencies of other findings that it uses. */
  others: readonly Grounds[]
  /** The last run that validated the dependencies, and the result. */
  seenBy: number
  hold: boolean
}

/** The dependencies of a finding that is being computed. */
interface Open {
  asked: Set<Asked>
  others: Set<Grounds>
}

// Sizes are estimates, in characters.
const kept = new LruCache<{ value: unknown; grounds: Grounds }>(64 * 1024 * 1024)
const SIZE = 600
const SIZE_OF_ANSWER = 60

let runs = 0

/**
 * Caches the findings of this run and earlier ones. A finding is reused while all questions that it has asked have the
 * same answers, so its code must read the worktree only through sources.
 */
export class Findings {
  readonly #run = ++runs
  readonly #sources = new Map<string, (question: string) => Asked>()
  /** The findings that are being computed, innermost last. */
  readonly #open: Open[] = []
  readonly #detach = createDetacher()

  /** Registers a function whose answers become dependencies of the findings that use it. */
  source<T>(name: string, answer: (question: string) => T): (question: string) => T {
    const known = new Map<string, Asked>()
    const ask = (question: string) => {
      let asked = known.get(question)
      if (!asked) {
        asked = { source: name, question: this.#detach(question), answer: answer(question) }
        known.set(asked.question, asked)
      }
      return asked
    }
    this.#sources.set(name, ask)
    return (question) => {
      const asked = ask(question)
      this.#open.at(-1)?.asked.add(asked)
      return asked.answer as T
    }
  }

  /** Returns the finding with this name, and computes it if there is no valid one. It must not be modified. */
  keep<T>(name: string, make: () => T): T {
    const before = kept.get(name)
    const found = before && this.#holds(before.grounds) ? before : this.#made(() => this.#detach(make()))
    if (found !== before) kept.keep(this.#detach(name), found, SIZE + SIZE_OF_ANSWER * found.grounds.asked.length)
    this.#open.at(-1)?.others.add(found.grounds)
    return found.value as T
  }

  /** Returns a lazy value, which is computed once per run. A finding that uses it also gets its dependencies. */
  once<T>(make: () => T): () => T {
    let made: { value: T; grounds: Grounds } | undefined
    return () => {
      made ??= this.#made(make)
      this.#open.at(-1)?.others.add(made.grounds)
      return made.value
    }
  }

  #made<T>(make: () => T): { value: T; grounds: Grounds } {
    const open: Open = { asked: new Set(), others: new Set() }
    this.#open.push(open)
    try {
      const value = make()
      return { value, grounds: { asked: [...open.asked], others: [...open.others], seenBy: this.#run, hold: true } }
    } finally {
      this.#open.pop()
    }
  }

  #holds(grounds: Grounds): boolean {
    if (grounds.seenBy !== this.#run) {
      grounds.seenBy = this.#run
      grounds.hold = this.#isSame(grounds.asked) && grounds.others.every((other) => this.#holds(other))
    }
    return grounds.hold
  }

  #isSame(before: readonly Asked[]): boolean {
    return before.every(({ source, question, answer }) => {
      const ask = this.#sources.get(source)
      return ask !== undefined && ask(question).answer === answer
    })
  }
}
