import { LruCache } from '../../base/lru-cache.ts'

/** Answers a question about the worktree or the change. Findings stay valid while their answers are the same. */
type Source = (question: string) => unknown

/** The dependencies of a finding. `asked` contains the answers, by source and question. */
interface Grounds {
  asked: Map<string, Map<string, unknown>>
  /** The dependencies of other findings that it uses. */
  others: Set<Grounds>
  /** The last run that validated the dependencies, and the result. */
  seenBy: number
  hold: boolean
}

// Sizes are estimates, in characters.
const kept = new LruCache<{ value: unknown; grounds: Grounds }>(32 * 1024 * 1024)
const SIZE = 200
const SIZE_OF_ANSWER = 60

let runs = 0

/**
 * Caches the findings of this run and earlier ones. A finding is reused while all questions that it has asked have the
 * same answers, so its code must read the worktree only through sources.
 */
export class Findings {
  readonly #run = ++runs
  readonly #sources = new Map<string, Source>()
  /** The findings that are being computed, innermost last. */
  readonly #open: Grounds[] = []

  /** Registers a function whose answers become dependencies of the findings that use it. */
  source<T>(name: string, answer: (question: string) => T): (question: string) => T {
    const answers = new Map<string, T>()
    const answered = (question: string) => {
      if (!answers.has(question)) answers.set(question, answer(question))
      return answers.get(question)!
    }
    this.#sources.set(name, answered)
    return (question) => {
      const found = answered(question)
      const asked = this.#open.at(-1)?.asked
      if (asked) {
        const questions = asked.get(name)
        if (questions) questions.set(question, found)
        else asked.set(name, new Map([[question, found]]))
      }
      return found
    }
  }

  /** Returns the finding with this name, and computes it if there is no valid one. It must not be modified. */
  keep<T>(name: string, make: () => T): T {
    const before = kept.get(name)
    const found = before && this.#holds(before.grounds) ? before : this.#made(make)
    if (found !== before) kept.keep(name, found, SIZE + SIZE_OF_ANSWER * count(found.grounds))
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
    const grounds: Grounds = { asked: new Map(), others: new Set(), seenBy: this.#run, hold: true }
    this.#open.push(grounds)
    try {
      return { value: make(), grounds }
    } finally {
      this.#open.pop()
    }
  }

  #holds(grounds: Grounds): boolean {
    if (grounds.seenBy !== this.#run) {
      grounds.seenBy = this.#run
      grounds.hold = this.#isSame(grounds.asked) && [...grounds.others].every((other) => this.#holds(other))
    }
    return grounds.hold
  }

  #isSame(asked: Grounds['asked']): boolean {
    for (const [name, questions] of asked) {
      const source = this.#sources.get(name)
      if (!source) return false
      for (const [question, answer] of questions) if (source(question) !== answer) return false
    }
    return true
  }
}

const count = ({ asked }: Grounds): number => {
  let all = 0
  for (const questions of asked.values()) all += questions.size
  return all
}
