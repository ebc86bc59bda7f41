import { isWord, type Tokens } from './code-tokens.ts'
import { includes, type Step } from './idle-code.ts'

const BEFORE_TYPE = /^(?:typeof|keyof|readonly|unique|infer|new|asserts|is|extends|[|&.])$/

/** Returns the position after a TypeScript type. */
function endOfType(tokens: Tokens, start: number): number {
  const { texts, pairs, firsts } = tokens
  let at = start
  let isOpen = true
  while (at < texts.length) {
    const text = texts[at]!
    if (BEFORE_TYPE.test(text) || (text === '=>' && texts[at - 1] === ')')) isOpen = true
    else if (isOpen || (text === '[' && !firsts[at])) {
      if (!isWord(text) && !/^["([{<]/.test(text)) return at
      if (text === '<') at = endOfArguments(tokens, at) ?? at
      else if (pairs[at]! > at) at = pairs[at]!
      isOpen = false
    } else if (text === '<') at = endOfArguments(tokens, at) ?? at
    else return at
    at++
  }
  return at
}

const MOST_IN_ARGUMENTS = 200

/** Returns the position of the bracket that closes type arguments. */
function endOfArguments({ texts, pairs }: Tokens, start: number): number | undefined {
  let depth = 0
  for (let at = start; at < Math.min(texts.length, start + MOST_IN_ARGUMENTS); at++) {
    if (texts[at] === '<') depth++
    else if (texts[at] === '>' && --depth === 0) return at
    else if (/^(?:[;?=)\]}/]|&&|\|\||[=!]==?)$/.test(texts[at]!)) return undefined
    at = Math.max(at, pairs[at]!)
  }
  return undefined
}

const NO_FUNCTION = /^(?:if|for|while|switch|with|catch|constructor)$/
// Unlike names, they don't end a value.
const KEYWORD = /^(?:async|await|case|default|delete|in|of|return|throw|typeof|void|yield)$/
const MAY_HAVE_TYPE: ReadonlySet<string> = new Set([
  'const',
  'let',
  'var',
  'as',
  'satisfies',
  '!',
  '<',
  '(',
  'interface',
  'type',
])
const ENDS_VALUE = /^(?:["\w$]|[)\]}]$)/

export const withoutTypes: Step = (tokens, drop) => {
  const { texts, pairs, firsts } = tokens
  const dropType = (colon: number) => drop(colon, endOfType(tokens, colon + 1))
  const hasDecorators = texts.includes('@')
  for (let at = 0; at < texts.length; at++) {
    const text = texts[at]!
    if (!MAY_HAVE_TYPE.has(text)) continue
    const [before, after] = [at > 0 ? texts[at - 1]! : '', texts[at + 1] ?? '']
    if (/^(?:const|let|var)$/.test(text)) {
      const end = Math.max(at + 1, pairs[at + 1] ?? 0) + 1
      if (texts[end] === ':') dropType(end)
    } else if (/^(?:interface|type)$/.test(text) && firsts[at] && isWord(after)) {
      let body = at + 2
      while (body < texts.length && !firsts[body] && !/^[={]$/.test(texts[body]!)) body++
      if (texts[body] === '{' && pairs[body]! > 0) drop(at, pairs[body]! + 1)
      else if (text === 'type' && texts[body] === '=') drop(at, endOfType(tokens, body + 1))
    } else if (/^(?:as|satisfies)$/.test(text) && ENDS_VALUE.test(before) && /^[\w$"{[(]/.test(after)) dropType(at)
    else if (text === '!' && /^[\w$)\]]+$/.test(before) && !KEYWORD.test(before) && /^(?:\.|[)\]},;[]|)$/.test(after))
      drop(at)
    else if (text === '<' && isWord(before)) {
      const end = endOfArguments(tokens, at)
      if (end && texts[end + 1] === '(') drop(at, end + 1)
    } else if (text === '(' && pairs[at]! > at) {
      const end = pairs[at]! + 1
      const body = texts[end] === ':' ? endOfType(tokens, end + 1) : end
      // `isOpen ? find(id) : order => order.id`
      const isCall = before === '?' || (isWord(before) && !KEYWORD.test(before))
      const isFunction =
        (texts[body] === '=>' && (body === end || !isCall)) ||
        (texts[body] === '{' && isWord(before) && !NO_FUNCTION.test(before))
      // Decorators may use the type of their parameter.
      if (!isFunction || (hasDecorators && texts.slice(at, end).includes('@'))) continue
      drop(end, body)
      for (let part = at + 1; part < end - 1; part++) {
        while (texts[part] === '...') part++
        const name = Math.max(part, pairs[part]!) + 1
        const colon = texts[name] === '?' ? name + 1 : name
        if (texts[colon] === ':') drop(name, endOfType(tokens, colon + 1))
        while (part < end - 1 && texts[part] !== ',') part = Math.max(part, pairs[part]!) + 1
      }
    }
  }
}

/** `useRef(undefined)` and `useRef()` are the same. */
export const withoutUndefined: Step = ({ texts, pairs }, drop, left) => {
  for (let at = 2; at < texts.length; at++) {
    if (texts[at] !== 'undefined' || texts[at - 1] !== '(' || pairs[at - 1] !== at + 1) continue
    if (isWord(texts[left.lastIndexOf(1, at - 2)]) && !KEYWORD.test(texts[at - 2]!)) drop(at)
  }
}

/** `parseInt(size, 10)` and `parseInt(size)` are the same. */
export const withoutRadix: Step = ({ texts, pairs }, drop) => {
  for (let at = 0; at < texts.length; at++) {
    const end = texts[at] === 'parseInt' && texts[at + 1] === '(' ? pairs[at + 1]! : -1
    if (end > 0 && texts[end - 1] === '10' && texts[end - 2] === ',') drop(end - 2, end)
  }
}

/** Leaves out texts for documentation: `z.string().describe('The name')`. */
export const withoutDescriptions: Step = ({ texts, pairs }, drop) => {
  for (const [at, text] of texts.entries()) {
    const end = text === 'describe' && texts[at - 1] === '.' && texts[at + 1] === '(' ? pairs[at + 1]! : -1
    if (end > 0 && texts.slice(at + 2, end).every((each) => /^["+,]/.test(each))) drop(at - 1, end + 1)
  }
}

/** `catch (error) {` and `catch {` are the same if only log messages use the error. */
export const withoutUnusedErrors: Step = ({ texts, pairs }, drop, left) => {
  for (let at = 0; at < texts.length; at++) {
    const text = texts[at]!
    if (text !== 'catch' || texts[at + 1] !== '(') continue
    const [name, close, body] = [at + 2, pairs[at + 1]!, pairs[at + 1]! + 1]
    if (texts[body] !== '{' || !isWord(texts[name])) continue
    if (!texts.slice(0, pairs[body]!).some((each, use) => use > body && left[use] && each === texts[name]))
      drop(at + 1, close + 1)
  }
}

const MODIFIER = /^(?:export|default|public|private|protected|override)$/

export const withoutModifiers: Step = ({ texts }, drop) => {
  for (let at = 0; MODIFIER.test(texts[at] ?? ''); at++) drop(at)
}

// In tokens
const MOST_IN_FUNCTION = 5000
const OWN_OBJECT = /^(?:this|arguments|new|super)$/

/** `function (order) { … }` and `(order) => { … }` are the same, unless the code uses its own object. */
export const withoutFunctionForms: Step = ({ texts, pairs }, drop, left) => {
  for (const [at, text] of texts.entries()) {
    if (text === '=>' && texts[at + 1] === '{') drop(at)
    else if (text !== 'function' || texts[at + 1] !== '(' || at === 0) continue
    const open = (pairs[at + 1] ?? -1) + 1
    const end = pairs[open] ?? -1
    if (texts[open] !== '{' || end < open || end - open > MOST_IN_FUNCTION) continue
    if (texts.slice(open, end).some((each) => OWN_OBJECT.test(each))) continue
    drop(at)
    // Like those of `(order) =>`
    if (!isWord(texts[at + 2]) || left.subarray(at + 3, open - 1).includes(1)) continue
    drop(at + 1)
    drop(open - 1)
  }
}

/** `(order) => …` and `order => …` are the same. */
export const withoutArrowParentheses: Step = ({ texts, pairs }, drop, left) => {
  for (let at = 0; at < texts.length; at++) {
    const end = texts[at] === '(' ? pairs[at]! : -1
    if (end < 0 || texts[end + 1] !== '=>' || !isWord(texts[at + 1]) || left.subarray(at + 2, end).includes(1)) continue
    drop(at)
    drop(end)
  }
}

const BEFORE_VALUE = /^(?:return|=>|=)$/

/** Leaves out parentheses that formatters add around long values. */
export const withoutValueParentheses: Step = (tokens, drop) => {
  const { texts, pairs, firsts } = tokens
  for (let at = 0; at < texts.length; at++) {
    const text = texts[at]!
    if (text !== '(' || !BEFORE_VALUE.test(texts[at - 1] ?? '') || texts[at + 1] === '{') continue
    const end = pairs[at]!
    const isEnd = end > 0 && (firsts[end + 1] || /^(?:[;)}\]]|)$/.test(texts[end + 1] ?? ''))
    if (!isEnd || texts[end + 1] === '.' || includes(tokens, at + 1, end, /^,$/)) continue
    drop(at)
    drop(end)
  }
}
