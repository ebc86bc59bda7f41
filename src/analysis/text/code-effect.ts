import type { LanguageId } from '../../../common/records/profile.ts'
import { LINE, type Tokens, tokensOf } from './code-tokens.ts'

export interface Effect {
  /** The remaining tokens. Names of members, keys and arguments start with a dot, unlike those of variables. */
  texts: readonly string[]
  /** The variables that the function declares. */
  variables: ReadonlySet<string>
}

// Larger functions are rarely refactored without an effect.
const MOST_TOKENS = 20_000
export const WORD = /^[\w$]/

/**
 * Leaves out the parts of a function that don't change what it does for its callers. Frameworks may use the types of
 * parameters in Python, so they only count as such a part with `isAnnotated`.
 */
export function effectOf(code: string, language: LanguageId, isAnnotated = false): Effect {
  const tokens = tokensOf(language === 'python' ? withModernTypes(code) : code, language)
  const { texts } = tokens
  if (texts.length > MOST_TOKENS) return { texts: [code], variables: new Set() }
  const left = new Uint8Array(texts.length).fill(1)
  const drop = (start: number, end = start + 1) => left.fill(0, start, end)
  for (const leaveOut of STEPS[language]) leaveOut(tokens, drop, left)
  if (isAnnotated) withoutAnnotations(tokens, drop, left)

  const around = enclosing(tokens)
  const isIn = (at: number, bracket: string) => texts[around[at]!] === bracket
  const found: string[] = []
  const variables = new Set<string>()
  for (const [at, text] of texts.entries()) {
    if (!left[at]) continue
    let next = at + 1
    while (next < texts.length && !left[next]) next++
    const [before, after] = [texts[at - 1] ?? '', texts[next] ?? '']
    const isListed = isIn(at, '{') && /^[{,]$/.test(before)
    const isKey = (isListed && after === ':') || (language === 'python' && isIn(at, '(') && after === '=')
    // `<Order note={note} />`
    const isAttribute = after === '=' && /^["{]/.test(texts[next + 1] ?? '') && !DECLARED_AFTER.test(before)
    if (!WORD.test(text)) found.push(text)
    else if (/^\??\.$/.test(before) || isKey || (language === 'typescript' && isAttribute)) found.push(`.${text}`)
    else {
      if (language === 'typescript' && isListed && /^[,}=]$/.test(after)) found.push(`.${text}`, ':')
      found.push(text)
      if (declares(language, tokens, at, around[at]!)) variables.add(text)
    }
  }
  return { texts: found, variables }
}

const OPTIONAL = /\b(?:typing\.)?Optional\[((?:[^[\]]|\[[^[\]]*\])*)\]/g
const COLLECTION = /\b(?:typing\.)?(Dict|FrozenSet|List|Set|Tuple|Type)(?=\[)/g

/** Writes `Optional[List[str]]` as `list[str] | None`. */
const withModernTypes = (code: string): string =>
  code.replace(OPTIONAL, '$1 | None').replace(COLLECTION, (_, name: string) => name.toLowerCase())

/** Returns the position of the innermost open bracket at each token, or -1. */
function enclosing({ texts, pairs }: Tokens): number[] {
  const open: number[] = []
  return texts.map((_, at) => {
    if (pairs[at]! >= 0 && pairs[at]! < at) open.pop()
    const around = open.at(-1) ?? -1
    if (pairs[at]! > at) open.push(at)
    return around
  })
}

const DECLARED_AFTER = /^(?:const|let|var|for|as)$/

function declares(language: LanguageId, { texts, pairs }: Tokens, at: number, around: number): boolean {
  const [before, after] = [texts[at - 1] ?? '', texts[at + 1] ?? '']
  if (DECLARED_AFTER.test(before)) return true
  if (language === 'python') return before.startsWith(LINE) && /^[=:]$/.test(after)
  // `catch (error) {`, `order => order.id`, `(sum, order) => …`
  const isParameter = /^[(,]$/.test(before) && texts[around] === '('
  if (isParameter && (texts[around - 1] === 'catch' || texts[pairs[around]! + 1] === '=>')) return true
  if (after === '=>') return true
  // `order, err := find(id)`
  let end = at + 1
  while (texts[end] === ',' && WORD.test(texts[end + 1] ?? '')) end += 2
  return language === 'go' && texts[end] === ':='
}

type Drop = (start: number, end?: number) => void
type Step = (tokens: Tokens, drop: Drop, left: Uint8Array) => void

const LOGGER = /^(?:[\w$]+\.)*(?:console|_*log|_*logger|logging|slog|zap|logrus|klog|glog)\.(\w+)$/i
const LEVEL =
  /^(?:trace|debug|info|log|warn|warning|error|exception|critical|notice|verbose|print|ctx|with\w*)(?:f|ln|w|context|s)?$|^logattrs$/i

/** Returns the end of a call like `this.logger.error(…)` or `log.Error().Err(err).Msg(…)`; undefined for other code. */
function endOfLogging({ texts, pairs }: Tokens, start: number): number | undefined {
  let end = start
  while (WORD.test(texts[end] ?? '') && texts[end + 1] === '.') end += 2
  const [, method] = LOGGER.exec(texts.slice(start, end + 1).join('')) ?? []
  if (!method || !LEVEL.test(method) || texts[end + 1] !== '(') return undefined
  end = pairs[end + 1]! + 1
  while (texts[end] === '.' && texts[end + 2] === '(') end = pairs[end + 2]! + 1
  return end > start ? end : undefined
}

const withoutLogging: Step = (tokens, drop) => {
  const { texts, firsts, pairs } = tokens
  for (let at = 0; at < texts.length; at++) {
    const before = texts[at - 1] ?? ''
    const isLine = before.startsWith(LINE)
    // Without braces, the log message is the body of `if (…)`.
    const isBody = before === 'else' || (before === ')' && /^(?:if|for|while)$/.test(texts[pairs[at - 1]! - 1] ?? ''))
    const starts = isLine || /^[;{}]$/.test(before) || (firsts[at] && !isBody && /[\w$)\]]$/.test(before))
    const end = starts ? endOfLogging(tokens, at) : undefined
    if (!end) continue
    const after = texts[end]
    if (after !== undefined && !after.startsWith(LINE) && !firsts[end] && !/^[;}]$/.test(after)) continue
    drop(isLine ? at - 1 : at, end)
    at = end - 1
  }
}

const PURE = /^(?:Is|As|AsType)$/

/** Leaves out conditions of which only log messages depended: `if err := send(); err != nil {` becomes `send()`. */
const withoutEmptyConditions: Step = ({ texts, pairs }, drop, left) => {
  for (const [at, text] of texts.entries()) {
    if (text !== 'if' || texts[at - 1] === 'else') continue
    let open = texts[at + 1] === '(' ? pairs[at + 1]! + 1 : at + 1
    if (open > at + 1 && texts[open] !== '{') continue
    while (open < texts.length && !/^[{)}]$/.test(texts[open]!)) open = Math.max(open, pairs[open]!) + 1
    const close = pairs[open] ?? -1
    if (close <= open + 1 || texts[close + 1] === 'else' || left.subarray(open + 1, close).includes(1)) continue
    const first = texts.indexOf(';', at)
    const separator = first > at && first < open ? first : at
    const condition = texts.slice(separator, open)
    const hasCalls = condition.some((each, index) => {
      const before = condition[index - 1] ?? ''
      return each === '(' && index > 2 && WORD.test(before) && !PURE.test(before)
    })
    if (hasCalls || condition.includes('await')) continue
    const assigned = texts.indexOf(':=', at)
    if (separator > at && (assigned === -1 || assigned > separator)) continue
    if (separator > at) {
      drop(at, assigned + 1)
      drop(separator, close + 1)
    } else drop(at, close + 1)
  }
}

const withoutPunctuation: Step = ({ texts }, drop) => {
  for (const [at, text] of texts.entries())
    if (text === ';' || (text === ',' && /^[)\]}]$/.test(texts[at + 1] ?? ''))) drop(at)
}

const IMPORTS = /^(?:import|from)$/

/** Leaves out documentation, imports and a `return` at the end. */
const withoutIdleLines: Step = ({ texts }, drop) => {
  const lines = texts.flatMap((text, at) => (text.startsWith(LINE) ? at : []))
  for (const [index, start] of lines.entries()) {
    const end = lines[index + 1] ?? texts.length
    const first = texts[start + 1] ?? ''
    const isText = end === start + 2 && first.startsWith('"')
    const isLast = index === lines.length - 1 && texts[start] === texts[lines[1] ?? 0]
    const returnsNothing =
      first === 'return' && (end === start + 2 || (end === start + 3 && texts[start + 2] === 'None'))
    if (isText || IMPORTS.test(first) || (isLast && returnsNothing)) drop(start, end)
  }
}

const BEFORE_VALUE = /^(?:if|elif|while|return|assert|=)$/

/** Leaves out parentheses that formatters add around long values, but not those of tuples. */
const withoutParentheses: Step = ({ texts, pairs }, drop) => {
  for (const [at, text] of texts.entries()) {
    if (text !== '(' || !BEFORE_VALUE.test(texts[at - 1] ?? '')) continue
    const end = pairs[at]!
    const after = texts[end + 1] ?? LINE
    if (end < 0 || !(after === ':' || after.startsWith(LINE))) continue
    let isTuple = end === at + 1
    for (let inner = at + 1; inner < end; inner++) {
      if (/^(?:,|for|yield)$/.test(texts[inner]!)) isTuple = true
      inner = Math.max(inner, pairs[inner]!)
    }
    if (isTuple) continue
    drop(at)
    drop(end)
  }
}

/** Leaves out the types of variables: `total: int = 0`. */
const withoutVariableTypes: Step = ({ texts, pairs }, drop) => {
  for (const [at, text] of texts.entries()) {
    if (!text.startsWith(LINE) || texts[at + 2] !== ':' || !WORD.test(texts[at + 1]!)) continue
    let end = at + 3
    while (end < texts.length && texts[end] !== '=' && !texts[end]!.startsWith(LINE))
      end = Math.max(end, pairs[end]!) + 1
    if (texts[end] === '=' && !/^(?:else|try|finally|lambda)$/.test(texts[at + 1]!)) drop(at + 2, end)
  }
}

const BEFORE_TYPE = /^(?:typeof|keyof|readonly|unique|infer|new|asserts|is|extends|[|&.])$/

/** Returns the position after a TypeScript type. */
function endOfType({ texts, pairs, firsts }: Tokens, start: number): number {
  let at = start
  let isOpen = true
  while (at < texts.length) {
    const text = texts[at]!
    if (BEFORE_TYPE.test(text) || (text === '=>' && texts[at - 1] === ')')) isOpen = true
    else if (isOpen || (text === '[' && !firsts[at])) {
      if (!WORD.test(text) && !/^["([{<]/.test(text)) return at
      if (text === '<') at = endOfArguments(texts, at) ?? at
      else if (pairs[at]! > at) at = pairs[at]!
      isOpen = false
    } else if (text === '<') at = endOfArguments(texts, at) ?? at
    else return at
    at++
  }
  return at
}

const MOST_IN_ARGUMENTS = 200

/** Returns the position of the bracket that closes type arguments. */
function endOfArguments(texts: readonly string[], start: number): number | undefined {
  let depth = 0
  for (let at = start; at < Math.min(texts.length, start + MOST_IN_ARGUMENTS); at++) {
    if (texts[at] === '<') depth++
    else if (texts[at] === '>' && --depth === 0) return at
    else if (/^(?:;|&&|\|\||[=!]==?)$/.test(texts[at]!)) return undefined
  }
  return undefined
}

const NO_FUNCTION = /^(?:if|for|while|switch|with|catch|constructor)$/
const ENDS_VALUE = /^(?:["\w$]|[)\]}]$)/

const withoutTypes: Step = (tokens, drop) => {
  const { texts, pairs } = tokens
  const dropType = (colon: number) => drop(colon, endOfType(tokens, colon + 1))
  for (const [at, text] of texts.entries()) {
    const [before, after] = [texts[at - 1] ?? '', texts[at + 1] ?? '']
    if (/^(?:const|let|var)$/.test(text)) {
      const end = Math.max(at + 1, pairs[at + 1] ?? 0) + 1
      if (texts[end] === ':') dropType(end)
    } else if (/^(?:as|satisfies)$/.test(text) && ENDS_VALUE.test(before) && /^[\w$"{[(]/.test(after)) dropType(at)
    else if (text === '!' && /^[\w$)\]]+$/.test(before) && /^(?:\.|[)\]},;[]|)$/.test(after)) drop(at)
    else if (text === '<' && WORD.test(before)) {
      const end = endOfArguments(texts, at)
      if (end && texts[end + 1] === '(') drop(at, end + 1)
    } else if (text === '(' && pairs[at]! > at) {
      const end = pairs[at]! + 1
      const body = texts[end] === ':' ? endOfType(tokens, end + 1) : end
      const isFunction = texts[body] === '=>' || (texts[body] === '{' && WORD.test(before) && !NO_FUNCTION.test(before))
      // Decorators may use the type of their parameter.
      if (!isFunction || texts.slice(at, end).includes('@')) continue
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

const MODIFIER = /^(?:export|default|public|private|protected|override)$/

const withoutModifiers: Step = ({ texts }, drop) => {
  for (let at = 0; MODIFIER.test(texts[at] ?? ''); at++) drop(at)
}

/** `interface{}` and `any` are the same. */
const withoutEmptyInterfaces: Step = ({ texts }, drop) => {
  for (const [at, text] of texts.entries())
    if (text === 'any') drop(at)
    else if (text === 'interface' && texts[at + 1] === '{' && texts[at + 2] === '}') drop(at, at + 3)
}

/** `(order) => …` and `order => …` are the same. */
const withoutArrowParentheses: Step = ({ texts, pairs }, drop, left) => {
  for (const [at, text] of texts.entries()) {
    const end = text === '(' ? pairs[at]! : -1
    if (texts[end + 1] !== '=>' || !WORD.test(texts[at + 1]!) || left.subarray(at + 2, end).includes(1)) continue
    drop(at)
    drop(end)
  }
}

/** `for i := 0; i < 5; i++` and `for i := range 5` are the same. */
const withoutCounting: Step = ({ texts }, drop) => {
  for (const [at, text] of texts.entries()) {
    if (text !== 'for' || texts[at + 2] !== ':=') continue
    if (texts[at + 3] === 'range') drop(at + 3)
    const name = texts[at + 1]!
    const last = texts.indexOf(';', at + 5)
    if (texts.slice(at + 3, at + 7).join(' ') !== `0 ; ${name} <`) continue
    if (texts.slice(last + 1, last + 5).join(' ') !== `${name} + + {`) continue
    drop(at + 3, at + 7)
    drop(last, last + 4)
  }
}

/** Leaves out the types of a Python function's parameters and of its result. */
const withoutAnnotations: Step = ({ texts, pairs }, drop) => {
  const open = texts.indexOf('(')
  const close = pairs[open] ?? -1
  if (texts[open - 2] !== 'def' || close < 0) return
  const next = (at: number) => Math.max(at, pairs[at]!) + 1
  let type = -1
  for (let at = open + 1; at <= close; at = at === close ? at + 1 : next(at)) {
    if (texts[at] === ':') type = at
    else if (at === close || texts[at] === ',' || texts[at] === '=') {
      if (type !== -1) drop(type, at)
      type = -1
    }
  }
  let end = close + 1
  while (end < texts.length && texts[end] !== ':') end = next(end)
  drop(close + 1, end)
}

const STEPS: Readonly<Record<LanguageId, readonly Step[]>> = {
  typescript: [
    withoutModifiers,
    withoutTypes,
    withoutArrowParentheses,
    withoutLogging,
    withoutPunctuation,
    withoutEmptyConditions,
  ],
  python: [withoutLogging, withoutIdleLines, withoutParentheses, withoutVariableTypes, withoutPunctuation],
  go: [withoutEmptyInterfaces, withoutCounting, withoutLogging, withoutPunctuation, withoutEmptyConditions],
}
