import { isWord, LINE } from './code-tokens.ts'
import { includes, parametersAt, type Step } from './idle-code.ts'

const IMPORTS = /^(?:import|from)$/
/** Statements that look like a variable with a type. */
export const BLOCK = /^(?:else|except|finally|lambda|try)$/

export const importsIn = (texts: readonly string[]): string[] =>
  texts.flatMap((text, at) => {
    if (!text.startsWith(LINE) || !IMPORTS.test(texts[at + 1] ?? '')) return []
    const end = texts.findIndex((each, index) => index > at && each.startsWith(LINE))
    return texts.slice(at + 1, end < 0 ? undefined : end).join(' ')
  })

/** Leaves out documentation, imports and a `return` at the end. */
export const withoutIdleLines: Step = ({ texts }, drop) => {
  const lines = texts.flatMap((text, at) => (text.startsWith(LINE) ? at : []))
  const indented = texts.find((text) => text.startsWith(LINE) && text !== texts[0])
  for (const [index, start] of lines.entries()) {
    const end = lines[index + 1] ?? texts.length
    const first = texts[start + 1] ?? ''
    const isText = end === start + 2 && first.startsWith('"')
    const isLast = index === lines.length - 1 && texts[start] === indented
    const returnsNothing =
      first === 'return' && (end === start + 2 || (end === start + 3 && texts[start + 2] === 'None'))
    if (isText || IMPORTS.test(first) || (isLast && returnsNothing)) drop(start, end)
    // `return None` and `return` are the same.
    else if (returnsNothing) drop(start + 2, end)
  }
}

const BEFORE_VALUE = /^(?:if|elif|while|return|assert|except|=)$/
// In tokens
const MOST_PARAMETERS = 20

/** Whether the colon at `at` is that of a lambda: `lambda order: (order.total)` */
const isLambda = (texts: readonly string[], at: number): boolean => {
  const start = texts.lastIndexOf('lambda', at)
  return start !== -1 && at - start < MOST_PARAMETERS && texts.indexOf(':', start) === at
}

/** Leaves out parentheses that formatters add around long values, but not those of tuples. */
export const withoutParentheses: Step = (tokens, drop) => {
  const { texts, pairs } = tokens
  for (let at = 0; at < texts.length; at++) {
    const text = texts[at]!
    if (text !== '(') continue
    // `(isOpen and isPaid) or isFree`
    const isAnd = /^(?:or|if|elif|while|return|=|\()$/.test(texts[at - 1] ?? '') && pairs[at]! > at
    if (isAnd && /^(?:or|:|\)|)$/.test(texts[pairs[at]! + 1]?.replace(LINE, '') ?? '')) {
      const hasAnd = includes(tokens, at + 1, pairs[at]!, /^and$/)
      if (hasAnd && !includes(tokens, at + 1, pairs[at]!, /^(?:,|:=|or|if|for|lambda)$/)) {
        drop(at)
        drop(pairs[at]!)
        continue
      }
    }
    const isBody = texts[at - 1] === ':' && isLambda(texts, at - 1)
    if (!isBody && !BEFORE_VALUE.test(texts[at - 1] ?? '')) continue
    const end = pairs[at]!
    const after = texts[end + 1] ?? LINE
    if (end < 0 || !((isBody ? /^[,)\]}]$/ : /^(?::|as)$/).test(after) || after.startsWith(LINE))) continue
    if (end === at + 1 || includes(tokens, at + 1, end, /^(?:,|for|yield)$/)) continue
    drop(at)
    drop(end)
  }
}

/** `except Error as error:` and `except Error:` are the same if only log messages use the error. */
export const withoutUnusedExceptions: Step = ({ texts }, drop, left) => {
  const levelOf = (text: string) => Number(text.slice(LINE.length))
  let level: number | undefined
  for (let at = 0; at < texts.length; at++) {
    const text = texts[at]!
    if (text.startsWith(LINE)) level = texts[at + 1] === 'except' ? levelOf(text) : undefined
    if (text !== 'as' || level === undefined || texts[at + 2] !== ':') continue
    const end = texts.findIndex((each, next) => next > at && each.startsWith(LINE) && levelOf(each) <= level!)
    const body = texts.slice(0, end === -1 ? undefined : end)
    if (!body.some((each, use) => use > at + 2 && left[use] && each === texts[at + 1])) drop(at, at + 2)
  }
}

/** `raise NotFound() from error` and `raise NotFound()` are the same for callers. */
export const withoutReasons: Step = (tokens, drop) => {
  const { texts, pairs } = tokens
  for (let at = 0; at < texts.length; at++) {
    const text = texts[at]!
    if (text !== 'raise') continue
    let reason = at + 1
    while (reason < texts.length && texts[reason] !== 'from' && !texts[reason]!.startsWith(LINE))
      reason = Math.max(reason, pairs[reason]!) + 1
    if (texts[reason] === 'from') drop(reason, reason + 2)
  }
}

/** Leaves out the types of variables: `total: int = 0`. */
export const withoutVariableTypes: Step = ({ texts, pairs }, drop) => {
  for (let at = 0; at < texts.length; at++) {
    const text = texts[at]!
    if (!text.startsWith(LINE) || texts[at + 2] !== ':' || !isWord(texts[at + 1])) continue
    let end = at + 3
    while (end < texts.length && texts[end] !== '=' && !texts[end]!.startsWith(LINE))
      end = Math.max(end, pairs[end]!) + 1
    if (texts[end] === '=' && !BLOCK.test(texts[at + 1]!)) drop(at + 2, end)
  }
}

/** Leaves out the types of a Python function's parameters and of its result. */
export const withoutAnnotations: Step = ({ texts, pairs }, drop) => {
  const open = parametersAt(texts)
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

/** Leaves out the type of a Python function's result, unless a decorator may use it. */
export const withoutResultType: Step = ({ texts, pairs }, drop) => {
  const open = parametersAt(texts)
  const close = pairs[open] ?? -1
  if (texts[open - 2] !== 'def' || close < 0 || texts.slice(0, open).includes('@')) return
  let end = close + 1
  while (end < texts.length && texts[end] !== ':') end = Math.max(end, pairs[end]!) + 1
  drop(close + 1, end)
}
