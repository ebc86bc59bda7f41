import { createHash } from 'node:crypto'
import { once, oncePer } from '../../../common/once.ts'
import { createDetacher } from '../../base/detached.ts'
import { LruCache } from '../../base/lru-cache.ts'

/** A question about the worktree or the change, with its answer. Findings stay valid while their answers are the same. */
interface Asked {
  question: string
  answer: unknown
  /** The last run in which the answer was the same. Findings share this object, so only the first of them has to ask. */
  seenBy: number
}

interface Source {
  /** `detach` copies a question that may be part of a longer text. */
  ask(question: string, detach?: (question: string) => string): Asked
  revision: () => string | undefined
}

/** The questions that a finding has asked a source. */
interface AskedOfSource {
  source: string
  asked: readonly Asked[]
  /** The revision in which the answers were last found to be the same. */
  revision: string | undefined
}

/** The dependencies of a finding. */
interface Grounds {
  asked: readonly AskedOfSource[]
  /** The dependencies of other findings that it uses. */
  others: readonly Grounds[]
  /** The last run that validated the dependencies, and the result. */
  seenBy: number
  hold: boolean
}

/** The dependencies of a finding that is being computed. */
interface Open {
  /** By source. */
  asked: Map<string, Set<Asked>>
  others: Set<Grounds>
}

// Sizes are estimates, in characters.
const kept = new LruCache<{ value: unknown; grounds: Grounds }>(64 * 1024 * 1024)
const SIZE = 600
const SIZE_OF_ANSWER = 60

let runs = 0
let objects = 0
const idOf = oncePer((_: object) => ++objects)

/** Values that determine all answers of a source. Objects are compared by identity. */
type Determining = Iterable<string | object>

const revisionOf = (determining: Determining): string =>
  createHash('sha1')
    .update(JSON.stringify(Array.from(determining, (each) => (typeof each === 'string' ? each : idOf(each)))))
    .digest('base64')

/**
 * Caches the findings of this run and earlier ones. A finding is reused while all questions that it has asked have the
 * same answers, so its code must read the worktree only through sources.
 */
export class Findings {
  readonly #run = ++runs
  readonly #sources = new Map<string, Source>()
  /** The findings that are being computed, innermost last. */
  readonly #open: Open[] = []
  readonly #detach = createDetacher()

  /**
   * Registers a function whose answers become dependencies of the findings that use it. If `determining` returns the same
   * as in an earlier run, no answer of that run has to be compared.
   */
  source<T>(name: string, answer: (question: string) => T, determining?: () => Determining): (question: string) => T {
    const known = new Map<string, Asked>()
    const ask: Source['ask'] = (question, detach = (same) => same) => {
      let asked = known.get(question)
      if (!asked) {
        asked = { question: detach(question), answer: this.#apart(() => answer(question)), seenBy: this.#run }
        known.set(asked.question, asked)
      }
      return asked
    }
    this.#sources.set(name, { ask, revision: once(() => determining && revisionOf(determining())) })
    return (question) => {
      const asked = ask(question, this.#detach)
      const open = this.#open.at(-1)?.asked
      open?.set(name, (open.get(name) ?? new Set()).add(asked))
      return asked.answer as T
    }
  }

  /** Computes an answer. The open finding only depends on the answer itself, not on what is read for it. */
  #apart<T>(answer: () => T): T {
    this.#open.push({ asked: new Map(), others: new Set() })
    try {
      return answer()
    } finally {
      this.#open.pop()
    }
  }

  /** Whether a finding is being computed, so that questions become its dependencies. */
  get isOpen(): boolean {
    return this.#open.length > 0
  }

  /** Returns the finding with this name, and computes it if there is no valid one. It must not be modified. */
  keep<T>(name: string, make: () => T): T {
    const before = kept.get(name)
    const found = before && this.#holds(before.grounds) ? before : this.#made(() => this.#detach(make()))
    if (found !== before) kept.keep(this.#detach(name), found, sizeOf(found.grounds))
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
    const open: Open = { asked: new Map(), others: new Set() }
    this.#open.push(open)
    try {
      const value = make()
      const asked = Array.from(open.asked, ([source, questions]) => {
        return { source, asked: [...questions], revision: this.#sources.get(source)?.revision() }
      })
      return { value, grounds: { asked, others: [...open.others], seenBy: this.#run, hold: true } }
    } finally {
      this.#open.pop()
    }
  }

  #holds(grounds: Grounds): boolean {
    if (grounds.seenBy !== this.#run) {
      grounds.seenBy = this.#run
      grounds.hold = this.#areSame(grounds)
    }
    return grounds.hold
  }

  /** Uses loops, because this runs for thousands of findings after each edit, and callbacks would take megabytes. */
  #areSame({ asked, others }: Grounds): boolean {
    for (const each of asked) if (!this.#isSame(each)) return false
    for (const other of others) if (!this.#holds(other)) return false
    return true
  }

  #isSame(before: AskedOfSource): boolean {
    const source = this.#sources.get(before.source)
    if (!source) return false
    const revision = source.revision()
    if (revision !== undefined && revision === before.revision) return true
    for (const asked of before.asked) {
      if (asked.seenBy === this.#run) continue
      if (source.ask(asked.question).answer !== asked.answer) return false
      asked.seenBy = this.#run
    }
    before.revision = revision
    return true
  }
}

const sizeOf = ({ asked }: Grounds): number =>
  asked.reduce((sum, { asked: questions }) => sum + SIZE_OF_ANSWER * (1 + questions.length), SIZE)
