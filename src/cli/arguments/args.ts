import { DEFAULT_PORT } from '../../../common/engine-port.ts'
import type { Question } from '../../../common/records/comments.ts'

/** What one run of `quillmap` was asked to do. */
export interface Args {
  command: string
  /** Option name to value; true for an option given without one. */
  flags: ReadonlyMap<string, string | true>
  /** The positional arguments, without the command. */
  rest: readonly string[]
  /** Every `--image`: a path, optionally followed by `::` and a caption. */
  images: readonly string[]
  questions: readonly Question[]
  /** The port to serve on. */
  port: number
  /** The port named by `--port`, else by the environment. */
  askedPort?: number
  /** The option's value; undefined when the option is absent or was given without one. */
  flag(name: string): string | undefined
}

/** Options that are on or off: the word after one is an argument of its own, mostly a repository. */
const SWITCHES = new Set(['open', 'save', 'json', 'force', 'workspace', 'fragment', 'help', 'version'])

/** Reads the arguments after the program's own name. */
export function readArgs(argv: readonly string[], env: Readonly<Record<string, string | undefined>>): Args {
  const left = [...argv]
  const command = left[0] === undefined || left[0].startsWith('-') ? 'up' : left.shift()!
  const flags = new Map<string, string | true>()
  const rest: string[] = []
  const images: string[] = []
  const questions: Question[] = []

  for (let word = left.shift(); word !== undefined; word = left.shift()) {
    // --note="…"
    const [, name, value] = /^(--[\w-]+)=(.+)$/s.exec(word) ?? []
    if (name && value) {
      word = name
      left.unshift(value)
    }
    const next = left[0]
    const question = questions.at(-1)
    if (word === '--image' && next) {
      images.push(next)
      left.shift()
    } else if (word === '--question' && next) {
      questions.push({ text: next, options: [] })
      left.shift()
    } else if (word === '--option' && next && question) {
      const [label = '', description] = next.split('::')
      question.options.push(description ? { label, description } : { label })
      left.shift()
    } else if (word === '--header' && next && question) {
      question.header = next
      left.shift()
    } else if (word === '--multi' && question) {
      question.multi = true
    } else if (word.startsWith('--')) {
      const hasValue = next && !next.startsWith('--') && !SWITCHES.has(word.slice(2))
      flags.set(word.slice(2), hasValue ? next : true)
      if (hasValue) left.shift()
    } else {
      rest.push(word)
    }
  }

  const flag = (name: string): string | undefined => {
    const value = flags.get(name)
    return value === true ? undefined : value
  }
  // Wherever they stand, they ask for no work to begin.
  const question = ['help', 'version'].find((name) => flags.has(name) || argv[0] === `-${name[0]}`)
  const asked = flag('port') || env.QUILLMAP_PORT
  const askedPort = asked ? Number(asked) : undefined
  return {
    command: question ?? command,
    flags,
    rest,
    images,
    questions,
    port: askedPort ?? DEFAULT_PORT,
    askedPort,
    flag,
  }
}
