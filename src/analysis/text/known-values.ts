import { isWord, LINE } from './code-tokens.ts'
import { hasEffect } from './idle-code.ts'
import { bracketAround, closing, conditionAround, endOfBlock, levelOf, OPENS, outdent } from './token-ranges.ts'

const NOTHING = /^(?:undefined|null|None|nil)$/
const TRUTH = /^(?:true|false|True|False)$/
const NUMBER = /^\d+$/

/** Whether a token is a fixed value. Strings start with a quote, and may contain escaped characters. */
export const isFixed = (text = ''): boolean =>
  (text[0] === '"' && !text.includes('\\')) || NUMBER.test(text) || TRUTH.test(text) || NOTHING.test(text)

const MOST_ROUNDS = 20

/** Returns the code that remains if some of its variables have fixed values. `start` is where the body begins. */
export function withValues(all: readonly string[], start: number, values: ReadonlyMap<string, string>): string[] {
  const texts = all.map((text, at) => (at < start ? text : (values.get(text) ?? text)))
  const steps = [withoutCopy, withoutVariable, withoutBranch, withoutReturn, withoutCase, withoutChoice, withoutLoop]
  for (let round = 0; round < MOST_ROUNDS; round++) {
    const isDone = !steps.some((step) => texts.some((_, at) => at >= start && step(texts, at)))
    if (isDone) break
  }
  return texts
}

const ASSIGNS = /^(?:=>|:=|[-+*/%|&^]?=)$/
// `total++`, `note ??= text`
const CHANGES = /^(?:\+ \+|- -|(?:\?\?|\|\||&&|[*/<>]) =)$/
const DECLARES = /^(?:as|const|del|for|func|function|global|import|lambda|let|nonlocal|var|&)$/

/** Whether a variable may get another value in the code from `start`, or an inner function has one with this name. */
export function isAssigned(texts: readonly string[], name: string, start: number): boolean {
  for (let at = texts.indexOf(name, start); at !== -1; at = texts.indexOf(name, at + 1)) {
    let next = at + 1
    // `total, err := sum(orders)`
    while (texts[next] === ',' && isWord(texts[next + 1])) next += 2
    if (ASSIGNS.test(texts[next] ?? '') || CHANGES.test(texts.slice(next, next + 2).join(' '))) return true
    if (/^(?:\+ \+|- -)$/.test(texts.slice(at - 2, at).join(' '))) return true
    let before = at - 1
    while (texts[before] === ',' && isWord(texts[before - 1])) before -= 2
    if (DECLARES.test(texts[before] ?? '')) return true
    for (let open = bracketAround(texts, at); open >= start; open = bracketAround(texts, open)) {
      if (ASSIGNS.test(texts[closing(texts, open) + 1] ?? '')) return true
      if (/^(?:const|func|function|let|var)$/.test(texts[open - 1] ?? '')) return true
      if (texts[open] === '(' && /^(?:def|func|function)$/.test(texts[open - 2] ?? '')) return true
    }
  }
  return false
}

/** `copy.deepcopy(None)` becomes `None`. */
function withoutCopy(texts: string[], at: number): boolean {
  if (texts[at] !== '(' || texts[at + 2] !== ')' || !isFixed(texts[at + 1])) return false
  if (!/^\.?(?:cloneDeep|deepcopy|structuredClone)$/.test(texts[at - 1] ?? '')) return false
  const start = texts[at - 2] === '.' ? at - 3 : at - 1
  texts.splice(start, at + 3 - start, texts[at + 1]!)
  return true
}

/** `name = None` is left out, and `name` is replaced by its value. */
function withoutVariable(texts: string[], at: number): boolean {
  const name = texts[at]!
  const isPython = !!texts[at - 1]?.startsWith(LINE)
  if (!isPython && texts[at - 1] !== 'const') return false
  if (!isWord(name) || texts[at + 1] !== '=' || !isFixed(texts[at + 2])) return false
  if (isPython && !(texts[at + 3] ?? LINE).startsWith(LINE)) return false
  // In other languages, `const note = undefined + 1` has no end.
  if (!isPython && !/^(?:const|if|return|this|\})$/.test(texts[at + 3] ?? '')) return false
  // It may not be set yet, or only in a branch.
  if (texts.indexOf(name) < at || isAssigned(texts, name, at + 3)) return false
  if (isPython && texts[at - 1] !== texts.find((text) => text.startsWith(LINE) && text !== texts[0])) return false
  const value = texts[at + 2]!
  texts.splice(at - 1, 4)
  for (const [index, text] of texts.entries()) if (text === name) texts[index] = value
  return true
}

/** Whether code may also run if the code before it doesn't reach its end. */
const hasOtherEntry = (texts: readonly string[], start: number, end: number): boolean =>
  texts.slice(start, end).some((text) => /^(?:case|default|function)$/.test(text))

const isLeaving = (text = ''): boolean => /^(?:raise|return|throw)$/.test(text)

/** Leaves out branches that never run, and the conditions of those that always do. */
function withoutBranch(texts: string[], at: number): boolean {
  if (!/^(?:if|elif)$/.test(texts[at]!)) return false
  return texts[at - 1]?.startsWith(LINE) ? withoutPythonBranch(texts, at) : withoutBracedBranch(texts, at)
}

/** Returns the position of the brace after a condition; -1 without one. */
function braceAfter(texts: readonly string[], at: number): number {
  let open = at + 1
  while (open < texts.length && !/^[{})\]]$/.test(texts[open]!))
    open = /^[([]$/.test(texts[open]!) ? closing(texts, open) + 1 : open + 1
  // `if (isPaid) return { … }`
  const isBody = texts[at + 1] === '(' && isWord(texts[closing(texts, at + 1) + 1])
  return texts[open] === '{' && !isBody ? open : -1
}

function withoutBracedBranch(texts: string[], at: number): boolean {
  const open = braceAfter(texts, at)
  const holds = open === -1 ? undefined : isTrue(texts, at + 1, open)
  if (holds === undefined) return false
  const close = closing(texts, open)
  const isElse = texts[at - 1] === 'else'
  if (!holds) {
    if (texts[close + 1] !== 'else') texts.splice(isElse ? at - 1 : at, close + 1 - (isElse ? at - 1 : at))
    else if (isElse || texts[close + 2] === 'if') texts.splice(at, close + 2 - at)
    else {
      if (texts[close + 2] !== '{') return false
      texts.splice(closing(texts, close + 2), 1)
      texts.splice(at, close + 3 - at)
    }
    return true
  }
  let last = close
  while (texts[last + 1] === 'else') {
    const next = texts[last + 2] === 'if' ? braceAfter(texts, last + 2) : last + 2
    if (texts[next] !== '{') return false
    last = closing(texts, next)
  }
  if (isElse) {
    texts.splice(close + 1, last - close)
    texts.splice(at, open - at)
    return true
  }
  // Without semicolons, `if (isPaid) return` looks like `sum() return`.
  const leaves = (index: number) => isLeaving(texts[index]) && !/^(?:\)|else|=>)$/.test(texts[index - 1]!)
  let inner = open + 1
  while (inner < close && !leaves(inner)) inner = OPENS.test(texts[inner]!) ? closing(texts, inner) + 1 : inner + 1
  const around = bracketAround(texts, at)
  const end = inner < close && around !== -1 ? closing(texts, around) : last + 1
  if (hasOtherEntry(texts, last + 1, end)) return false
  texts.splice(close, end - close)
  texts.splice(at, open + 1 - at)
  return true
}

/** Leaves out `if (!note) return`, or the code after it. */
function withoutReturn(texts: string[], at: number): boolean {
  if (texts[at] !== 'if' || texts[at + 1] !== '(' || texts[at - 1] === 'else') return false
  const end = closing(texts, at + 1) + 1
  if (texts[end] !== 'return' || texts[end + 1] !== ';' || texts[end + 2] === 'else') return false
  const holds = isTrue(texts, at + 1, end)
  const around = bracketAround(texts, at)
  if (holds === undefined || around === -1) return false
  const last = holds ? closing(texts, around) : end + 2
  if (holds && hasOtherEntry(texts, end, last)) return false
  texts.splice(at, last - at, ...(holds ? ['return', ';'] : []))
  return true
}

/** Leaves out a case that doesn't apply to a fixed value. */
function withoutCase(texts: string[], at: number): boolean {
  if (texts[at] !== 'switch') return false
  const isGo = texts[at + 1] !== '('
  const [value, open] = isGo ? [texts[at + 1], at + 2] : [texts[at + 2], at + 4]
  if (!isFixed(value) || texts[open] !== '{' || (!isGo && texts[at + 3] !== ')')) return false
  const close = closing(texts, open)
  const starts: number[] = []
  for (let next = open + 1; next < close; next++) {
    if (OPENS.test(texts[next]!)) next = closing(texts, next)
    else if (/^(?:case|default)$/.test(texts[next]!)) starts.push(next)
  }
  const isOther = (start: number) => {
    const labels = texts.slice(start + 1, colonAfter(texts, start)).filter((text) => text !== ',')
    return (
      texts[start] === 'case' && labels.every((label) => isFixed(label) && areEqual(value!, label, '===') === false)
    )
  }
  const leaves = (start: number, end: number) =>
    isGo ? !texts.slice(start, end).includes('fallthrough') : /^(?:break|continue|return)$/.test(texts[end - 2] ?? '')
  const index = starts.findIndex((start, index) => isOther(start) && (index === 0 || leaves(starts[index - 1]!, start)))
  if (index === -1) return false
  texts.splice(starts[index]!, (starts[index + 1] ?? close) - starts[index]!)
  return true
}

function withoutPythonBranch(texts: string[], at: number): boolean {
  const line = at - 1
  const colon = colonAfter(texts, at)
  const holds = isTrue(texts, at + 1, colon)
  if (holds === undefined) return false
  const next = endOfBlock(texts, line, colon + 1)
  const isFurther = (start: number) => texts[start] === texts[line] && /^(?:elif|else)$/.test(texts[start + 1] ?? '')
  /** Leaves out the head of a block. */
  const unwrap = (start: number, colon: number, end: number) => {
    outdent(texts, colon + 1, end)
    if (texts[colon + 1]?.startsWith(LINE)) texts.splice(start, colon + 1 - start)
    else texts.splice(start + 1, colon - start)
  }
  if (!holds) {
    if (texts[at] === 'if' && isFurther(next)) {
      if (texts[next + 1] === 'elif') texts[next + 1] = 'if'
      else unwrap(next, next + 2, endOfBlock(texts, next, next + 2))
    }
    texts.splice(line, next - line)
    return true
  }
  let last = next
  while (isFurther(last)) last = endOfBlock(texts, last, last + 2)
  if (texts[at] === 'elif') {
    texts.splice(next, last - next)
    texts.splice(at, colon - at, 'else')
    return true
  }
  const level = levelOf(texts[line])
  const leaves = texts
    .slice(colon + 1, next)
    .some((text, index) => isLeaving(text) && (index === 0 || levelOf(texts[colon + index]) === level + 1))
  while (leaves && last < texts.length && levelOf(texts[last]) >= level) last++
  if (texts.slice(next, last).includes('yield')) return false
  texts.splice(next, last - next)
  unwrap(line, colon, next)
  return true
}

function colonAfter(texts: readonly string[], at: number): number {
  let colon = at + 1
  while (colon < texts.length && texts[colon] !== ':')
    colon = OPENS.test(texts[colon]!) ? closing(texts, colon) + 1 : colon + 1
  return colon
}

const isValue = (text = ''): boolean =>
  (isWord(text) && !/^(?:await|in|instanceof|new|typeof)$/.test(text)) || /^["\])]/.test(text)

/** `undefined ? note : text` becomes `text`. */
function withoutChoice(texts: string[], at: number): boolean {
  if (texts[at] !== '?') return false
  const [start] = conditionAround(texts, at - 1)
  if (/^(?:\|\||&&|\?\?|!|=>)$/.test(texts[start - 1] ?? '') || isTrue(texts, start, at) !== false) return false
  // Without semicolons, the range may begin with the end of another statement.
  if (texts.slice(start + 1, at).some((text, index) => isValue(text) && isValue(texts[start + index]))) return false
  const colon = colonAfter(texts, at)
  if (texts.slice(at + 1, colon).includes('?') || texts[colon] !== ':') return false
  texts.splice(start, colon + 1 - start)
  return true
}

/** `for (const key in undefined)` never runs. */
function withoutLoop(texts: string[], at: number): boolean {
  if (texts[at] !== 'for' || texts[at + 1] !== '(') return false
  const end = closing(texts, at + 1)
  if (texts[end - 2] !== 'in' || !NOTHING.test(texts[end - 1]!) || texts[end + 1] !== '{') return false
  texts.splice(at, closing(texts, end + 1) + 1 - at)
  return true
}

/** Returns the ranges between the tokens that match outside of brackets. */
function splitAt(texts: readonly string[], start: number, end: number, sign: RegExp): [start: number, end: number][] {
  const parts: [number, number][] = []
  let from = start
  for (let at = start; at < end; at++) {
    if (OPENS.test(texts[at]!)) at = closing(texts, at)
    else if (sign.test(texts[at]!)) {
      parts.push([from, at])
      from = at + 1
    }
  }
  return [...parts, [from, end]]
}

/** Returns whether a condition holds; undefined if that isn't known. */
function isTrue(texts: readonly string[], start: number, end: number): boolean | undefined {
  if (start >= end) return undefined
  if (texts[start] === '(' && closing(texts, start) === end - 1) return isTrue(texts, start + 1, end - 1)
  if (splitAt(texts, start, end, /^(?:\?|\?\?|=>|if|lambda|:=|=)$/).length > 1) return undefined
  for (const [sign, decides] of [
    [/^(?:\|\||or)$/, true],
    [/^(?:&&|and)$/, false],
  ] as const) {
    const parts = splitAt(texts, start, end, sign)
    if (parts.length === 1) continue
    const known = parts.map((part) => isTrue(texts, ...part))
    const decisive = known.indexOf(decides)
    if (decisive !== -1) return hasEffect(texts, start, parts[decisive]![0]) ? undefined : decides
    return known.includes(undefined) ? undefined : !decides
  }
  if (texts[start] === 'not' || (texts[start] === '!' && isSingle(texts, start + 1, end))) {
    const other = isTrue(texts, start + 1, end)
    return other === undefined ? undefined : !other
  }
  return isTrueValue(texts.slice(start, end))
}

/** Whether a range contains a single value: `note`, `(note || text)`. */
const isSingle = (texts: readonly string[], start: number, end: number): boolean =>
  end === start + 1 || (texts[start] === '(' && closing(texts, start) === end - 1)

const kindOf = (text: string): string =>
  text[0] === '"' ? 'string' : NUMBER.test(text) ? 'number' : TRUTH.test(text) ? 'boolean' : 'undefined'

/** Returns whether two fixed values are equal. `0 == false` differs between languages. */
function areEqual(value: string, other: string, sign: string): boolean | undefined {
  if (NOTHING.test(value) && NOTHING.test(other)) return value === other || !/^[=!]==$/.test(sign)
  if (kindOf(value) === kindOf(other)) return value === other
  return /^[=!]==$/.test(sign) || NOTHING.test(value) || NOTHING.test(other) ? false : undefined
}

// `Array.isArray(undefined)`
const OF_NOTHING = /^(?:\w+ \. \.)?is(?:Array|Function|Object|PlainObject|String) \( (?:null|undefined) \)$/

/** Returns whether a list of fixed values from `open` to the end contains a value. */
function isListed(texts: readonly string[], open: number, end: number, value: string): boolean | undefined {
  if (!OPENS.test(texts[open] ?? '') || closing(texts, open) !== end) return undefined
  const list = texts.slice(open + 1, end)
  // `kind in ("cash")` looks for a part of the text, and a dictionary has values, too.
  if (list.includes(':') || (texts[open] === '(' && !list.includes(','))) return undefined
  const items = list.filter((text) => text !== ',')
  const equal = items.map((item) => (isFixed(item) ? areEqual(value, item, '==') : undefined))
  return equal.includes(true) || (equal.includes(undefined) ? undefined : false)
}

function isTrueValue(texts: readonly string[]): boolean | undefined {
  const [first = '', sign = '', other = ''] = texts
  const form = texts.join(' ')
  if (texts.length === 1)
    return isFixed(first) ? !/^(?:0|"|false|False)$/.test(first) && !NOTHING.test(first) : undefined
  if (texts.length === 3 && isFixed(first) && isFixed(other)) {
    const isEqual = areEqual(first, other, sign)
    if (/^===?$/.test(sign)) return isEqual
    if (/^!==?$/.test(sign)) return isEqual === undefined ? undefined : !isEqual
  }
  if (isFixed(first) && form === `${first} is None`) return first === 'None'
  if (isFixed(first) && form === `${first} is not None`) return first !== 'None'
  if (texts.length === 3 && sign === 'instanceof' && isFixed(first)) return false
  if (texts.length === 4 && first === 'typeof' && isFixed(sign) && /^[=!]==?$/.test(other)) {
    // `typeof null` is "object".
    if (sign === 'null' || texts[3]![0] !== '"') return undefined
    return (texts[3] === `"${kindOf(sign)}`) === other.startsWith('=')
  }
  if (first === 'isinstance' && other === 'None' && texts[3] === ',')
    return /\b(?:None(?:Type)?|object|Any|type)\b/.test(texts.slice(4).join(' ')) ? undefined : false
  if (OF_NOTHING.test(form)) return false
  // `kind in ("cash", "card")`
  if (isFixed(first) && sign === 'in') return isListed(texts, 2, texts.length - 1, first)
  if (isFixed(first) && sign === 'not' && other === 'in') {
    const isIn = isListed(texts, 3, texts.length - 1, first)
    return isIn === undefined ? undefined : !isIn
  }
  // `['cash', 'card'].includes(kind)`
  const [call, value = ''] = [texts.slice(-4).join(' '), texts.at(-2)]
  if (first === '[' && isFixed(value) && call === `.includes ( ${value} )`)
    return isListed(texts, 0, texts.length - 6, value)
  return NOTHING.test(first) && /^\?\. [\w$.?() ]*$/.test(texts.slice(1).join(' ')) ? false : undefined
}
