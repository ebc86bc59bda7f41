import { keeping } from '../../../common/once.ts'
import { quoted } from '../contract.ts'
import { type Code, codeOf, partsBetween } from '../shared/code.ts'
import { ofLastText } from '../shared/last-text.ts'
import { endOfBlock } from './blocks.ts'
import type { Call } from './calls.ts'

interface Loop {
  start: number
  end: number
  /** The statements; undefined for a comprehension. */
  body?: string
  /** The name of the list, if it has one. */
  list?: string
  variables: readonly string[]
  /** For each round, the code of its variables. With a dictionary, the variables are like `bp['path']`. */
  rounds?: readonly ReadonlyMap<string, string>[]
}

const LONGEST_VALUE = 300
// `prefix = f'/{name}'`, but not a new object
const ASSIGNED = /^[ \t]+(\w+)[ \t]*=[ \t]*(?!(?:\w+\.)*[A-Z]\w*\()(\S.*)$/gm

/** Adds the variables that a loop computes from its own. */
function withComputed(body: string, values: ReadonlyMap<string, string>): ReadonlyMap<string, string> {
  const all = new Map(values)
  for (const [, name = '', code = ''] of body.matchAll(ASSIGNED)) {
    const [written = code] = withValues({ args: [code] }, all).args
    const value = simplified(written, all)
    if (value !== code && value.length <= LONGEST_VALUE) all.set(name, value)
  }
  return all
}

// `{'module': 'shop.urls'}.pop('module')`
const OF_DICTIONARY = /^(\{.*\})(?:\.(?:pop|get)\(|\[)\s*(['"])(\w+)\2\s*[)\]]$/s
// `'{app}.urls'.format(**row)`
const FORMATTED = /^(['"].*['"])\.format\(\*\*(\w+)\)$/

/** Evaluates code that selects an entry of a dictionary, or inserts the entries into a string. */
function simplified(code: string, values: ReadonlyMap<string, string>): string {
  const entryOf = (name: string, key: string, all = values) =>
    all.get(`${name}['${key}']`) ?? all.get(`${name}["${key}"]`)
  const [, dictionary = '', , key = ''] = OF_DICTIONARY.exec(code) ?? []
  if (dictionary) return entryOf('it', key, valuesIn(dictionary, ['it'])) ?? code
  const [, format, name = ''] = FORMATTED.exec(code) ?? []
  return (
    format?.replace(/\{(\w+)\}/g, (part, key: string) => QUOTED.exec(entryOf(name, key) ?? '')?.[2] ?? part) ?? code
  )
}

const LOOP = /^([ \t]*)for\s+\(?([\w, ]+)\)?\s+in\s+(?:(\w+)(?:\.items\(\))?\s*:|(?=[[(]))/gm
// `[path(name, view) for name, view in views]`
const COMPREHENSION = /\bfor\s+\(?([\w, ]+)\)?\s+in\s+(?:(\w+)\s*(?=[\])]|if\b)|(?=[[(]))/g
const PAIR = /^(['"][^'"]*['"])\s*:\s*(.+)$/s
const MOST_ROUNDS = 100

const loopsIn = ofLastText((text): Loop[] => {
  const code = codeOf(text, 'python')
  const positionOf = keeping((list) => listNamed(code, list))
  const loopOver = (names: string, list: string | undefined, end: number): Omit<Loop, 'start' | 'end'> => {
    const items = itemsOf(code, list ? positionOf(list) : end)
    const variables = names.split(',').flatMap((name) => name.trim() || [])
    const rounds = items?.slice(0, MOST_ROUNDS).map((item) => valuesIn(item, variables))
    return { list, variables, rounds }
  }
  const comprehensions = Array.from(code.bare.matchAll(COMPREHENSION), ({ 0: all, 1: names = '', 2: list, index }) => {
    const start = bracketAround(code, index)
    return start === undefined ? [] : { start, end: index, ...loopOver(names, list, index + all.length) }
  }).flat()
  const statements = Array.from(code.bare.matchAll(LOOP), (match): Loop => {
    const { 0: start, 1: indent = '', 2: names = '', 3: list, index } = match
    const from = index + start.length
    const end = endOfBlock(code.bare, indent, from)
    return { start: index, end, body: text.slice(from, end), ...loopOver(names, list, from) }
  })
  return [...statements.filter(({ start }) => bracketAround(code, start) === undefined), ...comprehensions]
})

const LONGEST_COMPREHENSION = 5000

/** Returns the position of the bracket that is open at a position. */
function bracketAround({ pair }: Code, index: number): number | undefined {
  for (let at = index - 1; at >= Math.max(0, index - LONGEST_COMPREHENSION); at--) {
    const other = pair.get(at)
    if (other === undefined) continue
    if (other > at) return at
    at = other
  }
  return undefined
}

/** Returns the position of the brackets that a variable is assigned. */
const listNamed = ({ bare }: Code, name: string): number => {
  const found = new RegExp(`^[ \\t]*${quoted(name)}\\s*(?::[^=\\n]*)?=\\s*(?=[[({])`, 'm').exec(bare)
  return found ? found.index + found[0].length : -1
}

function itemsOf(code: Code, open: number): string[] | undefined {
  const close = code.pair.get(open)
  return close === undefined ? undefined : partsBetween(code, open + 1, close)
}

function valuesIn(item: string, names: readonly string[]): ReadonlyMap<string, string> {
  const [name = ''] = names
  const code = codeOf(item, 'python')
  const [, ...entry] = PAIR.exec(item) ?? []
  if (names.length === 1 && entry[0]) return new Map([[name, entry[0]]])
  const parts = /^[[({]/.test(item) ? (itemsOf(code, 0) ?? []) : entry
  if (names.length > 1) return new Map(names.map((each, at) => [each, parts[at] ?? '']))
  const pairs = parts.flatMap((part) => {
    const [, key, value] = PAIR.exec(part) ?? []
    return key && value ? [[`${name}[${key}]`, value] as const] : []
  })
  return new Map(pairs.length > 0 ? pairs : [[name, item]])
}

const WORDS =
  /(?<!\w)(?:[rR]?[fF][rR]?)?(['"])(?:(?!\1).)*\1|(?<![\w.])[A-Za-z_]\w*(?!\w|\s*=(?!=))(?:\[['"]\w+['"]\])?/g

/**
 * Returns a call in a loop over a list once for each round, with the values instead of the variables. If the list comes
 * from another file, the call gets its name: `for orders in routers: app.include_router(orders)`
 */
export function unrolled(text: string, calls: readonly Call[]): Call[] {
  const loops = calls.length > 0 ? loopsIn(text) : []
  return calls.flatMap((call) =>
    loops
      .filter(({ start, end }) => start < call.start && call.start < end)
      .reduceRight((all: readonly Call[], loop) => all.flatMap((each) => roundsOf(each, loop)), [call]),
  )
}

function roundsOf(call: Call, { body = '', list, variables, rounds }: Loop): Call[] {
  if (rounds?.length) return rounds.map((values) => withValues(call, withComputed(body, values)))
  // `for router, prefix in routers: app.include_router(router, prefix=prefix)`
  const hasPrefix = call.args.some((arg) => /^(?:url_)?prefix\s*=/.test(arg))
  const router = variables.length === 1 || hasPrefix ? variables.find((name) => call.args.includes(name)) : undefined
  return [list && router ? { ...call, args: call.args.map((arg) => (arg === router ? list : arg)) } : call]
}

/** Returns the name of the list from which a variable gets its values at a position. */
export const listOf = (text: string, variable: string, index: number): string | undefined =>
  loopsIn(text).findLast(({ start, end, variables }) => start < index && index < end && variables[0] === variable)?.list

/** Whether the text contains a loop over the list with this name. */
export const hasLoopOver = (text: string, list: string): boolean => loopsIn(text).some((loop) => loop.list === list)

/** Inserts code instead of variables into the arguments of a call. */
export const withValues = <T extends Pick<Call, 'args'>>(call: T, values: ReadonlyMap<string, string>): T => ({
  ...call,
  args: call.args.map((arg) =>
    arg.replace(WORDS, (word) => values.get(word) ?? (/^r?f/i.test(word) ? insertValues(word, values) : word)),
  ),
})

const QUOTED = /^(['"])(.*)\1$/

/** Inserts the values that are strings into an f-string. */
const insertValues = (format: string, values: ReadonlyMap<string, string>): string =>
  format.replace(/\{(\w+)\}/g, (all, name: string) => QUOTED.exec(values.get(name) ?? '')?.[2] ?? all)
