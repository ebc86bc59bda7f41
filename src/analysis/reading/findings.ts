import { LruCache } from '../../base/lru-cache.ts'

/** Answers a question about a worktree and its change. While the answer is the same, what was found with it still holds. */
type Source = (question: string) => unknown

/** Everything that was asked on the way to a finding, by source, with the answers. */
interface Grounds {
  asked: Map<string, Map<string, unknown>>
  /** Of the findings that it was made from. */
  others: Set<Grounds>
  /** The last run that looked whether they hold, and what it saw. */
  seenBy: number
  hold: boolean
}

// In characters, by a guess at what a finding takes.
const kept = new LruCache<{ value: unknown; grounds: Grounds }>(32 * 1024 * 1024)
const SIZE = 200
const SIZE_OF_ANSWER = 60

let runs = 0

/**
 * What one run finds, and what those before it found: a finding is given again for as long as every question that was asked on
 * the way to it has the same answer. So whoever finds something may ask about the worktree only by way of a source.
 */
export class Findings {
  readonly #run = ++runs
  readonly #sources = new Map<string, Source>()
  /** The findings that are being made, the innermost last. */
  readonly #open: Grounds[] = []

  /** Makes a part of the run something that findings can rest on. */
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

  /** The finding of this name, made only when there is none that still holds. Nobody may change it. */
  keep<T>(name: string, make: () => T): T {
    const before = kept.get(name)
    const found = before && this.#holds(before.grounds) ? before : this.#made(make)
    if (found !== before) kept.keep(name, found, SIZE + SIZE_OF_ANSWER * count(found.grounds))
    this.#open.at(-1)?.others.add(found.grounds)
    return found.value as T
  }

  /**
   * Makes something when it is first asked for, for this run alone. A finding that uses it depends on all that it was made
   * from.
   */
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
