import type { LanguageId } from '../../../common/records/profile.ts'
import { type Code, codeOf, partsBetween } from '../../packs/shared/code.ts'

/** What a call hands over, as far as it stands there. */
export interface CallArguments {
  /** In order: for an object that is written out the names in it, for any other value nothing. */
  order: readonly (readonly string[] | undefined)[]
  named: readonly string[]
  /** Whether that is all: `...rest` and `**options` may hold more. */
  isAll: boolean
}

// `place(`, `place?.(`, `place<Order>(`
const TO_BRACKET = /^(?:\?\.)?(?:<[^()]*>)?\(/
const KEYWORD = /^([A-Za-z_]\w*)\s*=(?!=)/

const MOST_LINES = 60

/** What the first call of a name on a line hands over, or the first element by that name; nothing when it is only mentioned. */
export function callArguments(
  lines: readonly string[],
  line: number,
  name: string,
  language: LanguageId,
): CallArguments | undefined {
  const code = codeOf(
    lines.slice(line - 1, line - 1 + MOST_LINES).join('\n'),
    language === 'python' ? 'python' : 'script',
  )
  const [first = ''] = code.bare.split('\n', 1)
  for (const { 0: word, index } of first.matchAll(/[\w$]+/g)) {
    if (word !== name) continue
    const after = index + name.length
    const [toBracket] = TO_BRACKET.exec(code.bare.slice(after)) ?? []
    if (toBracket) return argumentsAt(code, after + toBracket.length - 1, language)
    if (/<(?:[\w$]+\.)*$/.test(first.slice(0, index))) return attributesAt(code, after)
  }
  return undefined
}

function argumentsAt(code: Code, open: number, language: LanguageId): CallArguments {
  const close = code.pair.get(open)
  if (close === undefined) return { order: [], named: [], isAll: false }
  const parts = partsBetween(code, open + 1, close)
  const isMore = (part: string) => (language === 'python' ? part.startsWith('*') : /^\.\.\.|\.\.\.$/.test(part))
  const named = language === 'python' ? parts.flatMap((part) => KEYWORD.exec(part)?.[1] ?? []) : []
  const order = parts.filter((part) => !isMore(part) && !(language === 'python' && KEYWORD.test(part)))
  return {
    order: order.map((part) => (language === 'typescript' ? namesInObject(part) : undefined)),
    named,
    isAll: !parts.some(isMore),
  }
}

/** The names that an object is written with; nothing when it takes in others. */
function namesInObject(value: string): string[] | undefined {
  if (!value.startsWith('{')) return undefined
  const code = codeOf(value, 'script')
  const parts = partsBetween(code, 1, code.pair.get(0) ?? 1)
  if (parts.some((part) => !/^['"]?[\w$]/.test(part))) return undefined
  return parts.map((part) => /[\w$]+/.exec(part)![0])
}

/** An element hands over one object. */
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
  return { order: [isAll ? names : undefined], named: [], isAll: true }
}
