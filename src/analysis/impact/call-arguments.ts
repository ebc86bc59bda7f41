import type { LanguageId } from '../../../common/records/profile.ts'
import type { LanguageReader } from '../../packs/contract.ts'
import { READERS } from '../../packs/registry.ts'
import { type Code, codeOf, partsBetween } from '../../packs/shared/code.ts'
import type { Option } from '../text/token-ranges.ts'

/** The arguments of a call, as far as the call itself shows them. */
export interface CallArguments {
  /** The positional arguments: the keys of an object literal, and undefined for any other value. */
  order: readonly (readonly string[] | undefined)[]
  named: readonly string[]
  /** The code of the positional arguments. */
  texts: readonly string[]
  /** The code of the other arguments, by name. */
  values: ReadonlyMap<string, string>
  /** False if there may be more arguments, because of `...rest` or `**options`. */
  isAll: boolean
}

// `place(`, `place?.(`, `place<Order>(`
const TO_BRACKET = /^(?:\?\.)?(?:<[^()]*>)?\(/
const KEYWORD = /^([A-Za-z_]\w*)\s*=(?!=)/

const MOST_LINES = 60

/**
 * Returns the arguments of the first call of a name on a line, or the attributes of the first element with that name;
 * undefined if the line only mentions it.
 */
export const callArguments = (...at: Parameters<typeof callsOn>): CallArguments | undefined =>
  callsOn(...at).find((call) => call)

/** Returns the arguments for each mention of a name on a line; undefined for those that aren't a call. */
export function callsOn(
  lines: readonly string[],
  line: number,
  name: string,
  language: LanguageId,
): (CallArguments | undefined)[] {
  const { syntax, passing } = READERS[language]
  const code = codeOf(lines.slice(line - 1, line - 1 + MOST_LINES).join('\n'), syntax)
  const [first = ''] = code.bare.split('\n', 1)
  return Array.from(first.matchAll(/[\w$]+/g)).flatMap(({ 0: word, index }) => {
    // The end of an element
    if (word !== name || /<\/(?:[\w$]+\.)*$/.test(first.slice(0, index))) return []
    const after = index + name.length
    const [toBracket] = TO_BRACKET.exec(code.bare.slice(after)) ?? []
    if (toBracket) return argumentsAt(code, after + toBracket.length - 1, passing)
    return /<(?:[\w$]+\.)*$/.test(first.slice(0, index)) ? attributesAt(code, after) : [undefined]
  })
}

/** Whether a line may pass one of these options to a function. */
export const mayPass = (options: readonly Option[], ...at: Parameters<typeof callsOn>): boolean =>
  callsOn(...at).some((call) => !call || isPassed(call, options))

const isPassed = ({ order, named, isAll }: CallArguments, options: readonly Option[]): boolean =>
  options.some(({ name, at, isField }) => {
    if (at >= order.length) return !isAll || named.includes(name)
    return !isField || (order[at]?.includes(name) ?? true)
  })

const NONE = { order: [], named: [], texts: [], values: new Map<string, string>() }

function argumentsAt(code: Code, open: number, passing: LanguageReader['passing']): CallArguments {
  const close = code.pair.get(open)
  if (close === undefined) return { ...NONE, isAll: false }
  const parts = partsBetween(code, open + 1, close)
  const isMore = (part: string) => (passing === 'names' ? part.startsWith('*') : /^\.\.\.|\.\.\.$/.test(part))
  const values = new Map(
    parts.flatMap((part) => {
      const [head = '', name] = (passing === 'names' && KEYWORD.exec(part)) || []
      return name ? [[name, part.slice(head.length)]] : []
    }),
  )
  const order = parts.filter((part) => !isMore(part) && !(passing === 'names' && KEYWORD.test(part)))
  return {
    order: order.map((part) => (passing === 'objects' ? namesInObject(part) : undefined)),
    named: [...values.keys()],
    texts: order,
    values,
    isAll: !parts.some(isMore),
  }
}

/** Returns the keys of an object literal; undefined for other values, or if some keys are unknown. */
function namesInObject(value: string): string[] | undefined {
  if (!value.startsWith('{')) return undefined
  const code = codeOf(value, 'script')
  const parts = partsBetween(code, 1, code.pair.get(0) ?? 1)
  if (parts.some((part) => !/^['"]?[\w$]/.test(part))) return undefined
  return parts.map((part) => /[\w$]+/.exec(part)![0])
}

/** The attributes of an element are passed as a single object. */
function attributesAt({ bare, pair }: Code, start: number): CallArguments {
  const names = ['children']
  let isAll = true
  for (let at = start; at < bare.length && bare[at] !== '>'; at++) {
    const name = /^[\w$-]+/.exec(bare.slice(at, at + 100))?.[0]
    if (name) {
      names.push(name)
      at += name.length - 1
    } else if (bare[at] === '{') {
      if (/^\{\s*\.\.\./.test(bare.slice(at, at + 20))) isAll = false
      at = pair.get(at) ?? at
    } else if (/["'`]/.test(bare[at]!)) at = Math.max(at, bare.indexOf(bare[at]!, at + 1))
  }
  return { ...NONE, order: [isAll ? names : undefined], texts: [''], isAll: true }
}
