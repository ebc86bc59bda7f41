import { parseArgs } from 'node:util'
import { DEFAULT_PORT } from '../../../common/engine-port.ts'
import type { Question } from '../../../common/records/comments.ts'

export interface Args {
  command: string
  /** Values by option name; true for an option without a value. */
  flags: ReadonlyMap<string, string | true>
  /** Every option as it was written, such as "--note", without its value. */
  options: readonly string[]
  /** The positional arguments, without the command. */
  rest: readonly string[]
  /** Every `--image`: a path, optionally followed by `::` and a caption. */
  images: readonly string[]
  questions: readonly Question[]
  port: number
  /** The port from `--port` or the environment. */
  askedPort?: number
  /** Returns the option's value, or undefined if the option is missing or has no value. */
  flag(name: OptionName): string | undefined
}

const TEXT = { type: 'string' } as const
const SWITCH = { type: 'boolean' } as const

/** The options of all commands. */
const OPTIONS = {
  agent: TEXT,
  agents: TEXT,
  base: TEXT,
  file: TEXT,
  force: SWITCH,
  fragment: SWITCH,
  header: TEXT,
  help: SWITCH,
  image: TEXT,
  install: TEXT,
  json: SWITCH,
  multi: SWITCH,
  note: TEXT,
  open: SWITCH,
  option: TEXT,
  out: TEXT,
  port: TEXT,
  question: TEXT,
  save: SWITCH,
  uninstall: TEXT,
  version: SWITCH,
  workspace: SWITCH,
}

export type OptionName = keyof typeof OPTIONS

export function readArgs(argv: readonly string[], env: Readonly<Record<string, string | undefined>>): Args {
  const hasCommand = argv[0] !== undefined && !argv[0].startsWith('-')
  const command = hasCommand ? argv[0]! : 'up'
  const words = hasCommand ? argv.slice(1) : argv
  const flags = new Map<string, string | true>()
  const options: string[] = []
  const rest: string[] = []
  const images: string[] = []
  const questions: Question[] = []

  for (const token of tokensOf(words)) {
    if (token.kind === 'positional') rest.push(token.value)
    if (token.kind !== 'option') continue
    const { name, rawName, value } = token
    const question = questions.at(-1)
    // `parseArgs` reads "-note" as four options.
    const isLong = rawName.startsWith('--')
    options.push(isLong ? rawName : words[token.index]!)
    if (name === 'image' && value) {
      images.push(value)
    } else if (name === 'question' && value) {
      questions.push({ text: value, options: [] })
    } else if (name === 'option' && value && question) {
      const [label = '', description] = value.split('::')
      question.options.push(description ? { label, description } : { label })
    } else if (name === 'header' && value && question) {
      question.header = value
    } else if (name === 'multi' && question) {
      question.multi = true
    } else if (isLong) {
      flags.set(name, value || true)
    }
  }

  const flag = (name: OptionName): string | undefined => {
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
    options,
    rest,
    images,
    questions,
    port: askedPort ?? DEFAULT_PORT,
    askedPort,
    flag,
  }
}

/** Splits the arguments. An empty text is never a value, and an option only where any text is expected. */
function tokensOf(words: readonly string[]) {
  const args = [...words]
  while (true) {
    const { tokens } = parseArgs({ args, options: OPTIONS, strict: false, tokens: true })
    const options = tokens.filter((token) => token.kind === 'option')
    const isAsked = options.some(({ name }) => name === 'question')
    const anyText = isAsked ? ['image', 'question', 'option', 'header'] : ['image', 'question']
    // `parseArgs` takes whatever follows for the value.
    const wrong = options.find(
      ({ name, value, inlineValue }) =>
        inlineValue === false && (!value || (value.startsWith('--') && !anyText.includes(name))),
    )
    if (!wrong) return tokens
    args[wrong.index] += '='
  }
}
