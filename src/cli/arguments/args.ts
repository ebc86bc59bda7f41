import { DEFAULT_PORT } from '../../../common/engine-port.ts'
import type { Question } from '../../../common/records/comments.ts'

export interface Args {
  command: string
  /** Values by option name; true for an option without a value. */
  flags: ReadonlyMap<string, string | true>
  /** The positional arguments, without the command. */
  rest: readonly string[]
  /** Every `--image`: a path, optionally followed by `::` and a caption. */
  images: readonly string[]
  questions: readonly Question[]
  port: number
  /** The port from `--port` or the environment. */
  askedPort?: number
  /** Returns the option's value, or undefined if the option is missing or has no value. */
  flag(name: string): string | undefined
}

/** Options without a value: the next word is a positional argument, usually a repository. */
const SWITCHES = new Set(['open', 'save', 'json', 'force', 'workspace', 'fragment', 'help', 'version'])

export function readArgs(argv: readonly string[], env: Readonly<Record<string, string | undefined>>): Args {
  const left = [...argv]
  const command = left[0] === undefined || left[0].startsWith('-') ? 'up' : left.shift()!
  const flags = new Map<string, string | true>()
  const rest: string[] = []
  const images: string[] = []
  const questions: Question[] = []

  for (let word = left.shift(); word !== undefined; word = left.shift()) {
    // In --note="--force is gone", the text is a value although it looks like an option.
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
      const hasValue = next && (value || !(next.startsWith('--') || SWITCHES.has(word.slice(2))))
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
  // These two take precedence wherever they are in the line, so that no command runs.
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
