import { quoted } from '../contract.ts'
import { type Code, codeOf, partsBetween } from '../shared/code.ts'
import { ofLastText } from '../shared/last-text.ts'
import { endOfBlock } from './blocks.ts'
import type { Call } from './calls.ts'

interface Loop {
  start: number
  end: number
  /** For each round, the code of its variables. With a dictionary, the variables are like `bp['path']`. */
  rounds: ReadonlyMap<string, string>[]
}

const LOOP = /^([ \t]*)for\s+\(?([\w, ]+)\)?\s+in\s+(?:(\w+)\s*:|(?=[[(]))/gm
const PAIR = /^(['"]\w+['"])\s*:\s*(.+)$/s
const MOST_ROUNDS = 100

/** Finds the loops over lists that the text contains. */
const loopsIn = ofLastText((text): Loop[] => {
  const code = codeOf(text, 'python')
  return Array.from(code.bare.matchAll(LOOP), (match): Loop[] => {
    const { 0: start, 1: indent = '', 2: variables = '', 3: list, index } = match
    const items = itemsOf(code, list ? listNamed(code, list) : index + start.length)
    if (!items) return []
    const names = variables.split(',').flatMap((name) => name.trim() || [])
    const rounds = items.slice(0, MOST_ROUNDS).map((item) => valuesIn(item, names))
    return [{ start: index, end: endOfBlock(code.bare, indent, index + start.length), rounds }]
  }).flat()
})

/** Returns the position of the brackets that a variable is assigned. */
const listNamed = ({ bare }: Code, name: string): number => {
  const found = new RegExp(`^[ \\t]*${quoted(name)}\\s*(?::[^=\\n]*)?=\\s*(?=[[(])`, 'm').exec(bare)
  return found ? found.index + found[0].length : -1
}

function itemsOf(code: Code, open: number): string[] | undefined {
  const close = code.pair.get(open)
  return close === undefined ? undefined : partsBetween(code, open + 1, close)
}

function valuesIn(item: string, names: readonly string[]): ReadonlyMap<string, string> {
  const [name = ''] = names
  const code = codeOf(item, 'python')
  const parts = /^[[({]/.test(item) ? (itemsOf(code, 0) ?? []) : []
  if (names.length > 1) return new Map(names.map((each, at) => [each, parts[at] ?? '']))
  const pairs = parts.flatMap((part) => {
    const [, key, value] = PAIR.exec(part) ?? []
    return key && value ? [[`${name}[${key}]`, value] as const] : []
  })
  return new Map(pairs.length > 0 ? pairs : [[name, item]])
}

const WORDS = /(?<!\w)[fF]?(['"])(?:(?!\1).)*\1|(?<![\w.])[A-Za-z_]\w*(?:\[['"]\w+['"]\])?/g

/** Returns a call in a loop over a list once for each round, with the values instead of the variables. */
export function unrolled(text: string, calls: readonly Call[]): Call[] {
  const loops = calls.length > 0 ? loopsIn(text) : []
  if (loops.length === 0) return [...calls]
  return calls.flatMap((call) => {
    const loop = loops.findLast(({ start, end }) => start < call.start && call.start < end)
    if (!loop) return [call]
    return loop.rounds.map((values) => ({
      ...call,
      args: call.args.map((arg) =>
        arg.replace(WORDS, (word) => values.get(word) ?? (/^f/i.test(word) ? insertValues(word, values) : word)),
      ),
    }))
  })
}

const QUOTED = /^(['"])(.*)\1$/

/** Inserts the values that are strings into an f-string. */
const insertValues = (format: string, values: ReadonlyMap<string, string>): string =>
  format.replace(/\{(\w+)\}/g, (all, name: string) => QUOTED.exec(values.get(name) ?? '')?.[2] ?? all)
