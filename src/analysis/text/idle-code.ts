import { isWord, LINE, type Tokens } from './code-tokens.ts'

/** Returns the position of a function's parameter list. Its decorators may have brackets, too. */
export const parametersAt = (texts: readonly string[]): number => texts.indexOf('(', Math.max(0, texts.indexOf('def')))

/** Leaves out the tokens from `start` to before `end`; a single one without `end`. */
type Drop = (start: number, end?: number) => void
/** `left` has a 1 for each token that hasn't been left out yet. */
export type Step = (tokens: Tokens, drop: Drop, left: Uint8Array) => void

const LOGGER = /^(?:[\w$]+\.)*(?:console|_*log|_*logger|logging|slog|warnings|zap|logrus|klog|glog)\.(\w+)$/i
const LEVEL =
  /^(?:trace|debug|info|log|warn|warning|error|exception|critical|notice|verbose|print|ctx|from\w*|(?:log)?for|with\w*)(?:f|ln|w|context|s)?$|^logattrs$/i

// `log.WithError(err).Fatal("…")`
const EXITS = /^(?:fatal|panic)/i
const CHANGES = /^(?:await|yield|delete|:=|[-+*/%|&^]=)$/
const CONVERTS =
  /^(?:_|any|basename|bool|context|dumps|entries|err(?:or)?f?|float\d*|format_exc|id|u?int\d*|itoa|join|keys|len|list|map|name|now|path|repr|round|since|sprintf?|str|string|stringify|type|unix|values)$/i
const READS = /^(?:__(?:len|repr|str)__|[aA]s|[fF]ormat|[gG]et|[hH]as|[iI]s|[tT]o|[tT]rim)(?![a-z])(?!\w*[cC]reate)/

/** Whether code may do more than compute a value. */
export const hasEffect = (texts: readonly string[], start: number, end: number): boolean =>
  texts.slice(start, end).some((text, index, all) => {
    const before = all[index - 1] ?? ''
    return (
      CHANGES.test(text) ||
      (/^[-+]$/.test(text) && text === before) ||
      (text === '(' && /[\w$\])]$/.test(before) && !READS.test(before) && !CONVERTS.test(before))
    )
  })

/** Returns the end of a call like `this.logger.error(…)` or `log.Error().Err(err).Msg(…)`; undefined for other code. */
function endOfLogging({ texts, pairs }: Tokens, start: number, loggers?: ReadonlySet<string>): number | undefined {
  let end = start
  while (isWord(texts[end]) && texts[end + 1] === '.') end += 2
  // `config.Log().Error("…")`
  const isReturned = /^log(?:ger)?$/i.test(texts[end] ?? '') && texts.slice(end + 1, end + 4).join('') === '().'
  if (isReturned) end += 4
  const isLogger = isReturned || (end === start + 2 && loggers?.has(texts[start]!))
  const method = isLogger ? texts[end] : LOGGER.exec(texts.slice(start, end + 1).join(''))?.[1]
  if (!method || !LEVEL.test(method) || texts[end + 1] !== '(') return undefined
  for (let open = end + 1; texts[open] === '('; open = end + 2) {
    if (pairs[open]! < 0 || EXITS.test(texts[open - 1]!) || hasEffect(texts, open + 1, pairs[open]!)) return undefined
    end = pairs[open]! + 1
    if (texts[end] !== '.') break
  }
  return end
}

/** Returns the variables for a logger with fields: `l := log.WithField("id", id)`. */
function loggersIn(tokens: Tokens): ReadonlySet<string> {
  const { texts, firsts } = tokens
  const isLogger = (at: number) => {
    const end = firsts[at] && texts[at + 1] === ':=' ? endOfLogging(tokens, at + 2) : undefined
    return end !== undefined && (firsts[end] ?? true)
  }
  return new Set(texts.filter((_, at) => isLogger(at)))
}

export const withoutLogging: Step = (tokens, drop) => {
  const { texts, firsts, pairs } = tokens
  const loggers = loggersIn(tokens)
  for (let at = 0; at < texts.length; at++) {
    if (texts[at + 1] !== '.') continue
    const before = at > 0 ? texts[at - 1]! : ''
    const isLine = before.startsWith(LINE)
    // Without braces, the log message is the body of `if (…)`.
    const isBody = before === 'else' || (before === ')' && /^(?:if|for|while)$/.test(texts[pairs[at - 1]! - 1] ?? ''))
    const starts = isLine || /^[;{}]$/.test(before) || (firsts[at] && !isBody && /[\w$)\]]$/.test(before))
    const end = starts ? endOfLogging(tokens, at, loggers) : undefined
    if (!end) continue
    const after = texts[end]
    if (after !== undefined && !after.startsWith(LINE) && !firsts[end] && !/^[;}]$/.test(after)) continue
    drop(isLine ? at - 1 : at, end)
    at = end - 1
  }
}

// In tokens
const MOST_IN_CONDITION = 200

/** Leaves out conditions of which only log messages depended: `if err := send(); err != nil {` becomes `send()`. */
export const withoutEmptyConditions: Step = ({ texts, pairs }, drop, left) => {
  for (let at = 0; at < texts.length; at++) {
    if (texts[at] !== 'if' || (at > 0 && texts[at - 1] === 'else')) continue
    let open = texts[at + 1] === '(' ? pairs[at + 1]! + 1 : at + 1
    if (open > at + 1 && texts[open] !== '{') continue
    while (open < Math.min(texts.length, at + MOST_IN_CONDITION) && !/^[{)}]$/.test(texts[open]!))
      open = Math.max(open, pairs[open]!) + 1
    const close = texts[open] === '{' ? pairs[open]! : -1
    const remaining = left.indexOf(1, open + 1)
    if (close <= open + 1 || texts[close + 1] === 'else' || (remaining !== -1 && remaining < close)) continue
    const first = texts.indexOf(';', at)
    const separator = first > at && first < open ? first : at
    if (hasEffect(texts, separator + 1, open) || texts.slice(separator, open).includes('=')) continue
    const assigned = texts.indexOf(':=', at)
    if (separator > at && (assigned === -1 || assigned > separator)) continue
    if (separator > at) {
      drop(at, assigned + 1)
      drop(separator, close + 1)
    } else drop(at, close + 1)
  }
}

/** Leaves out a `return` at the end of a function. */
export const withoutLastReturn: Step = ({ texts }, drop) => {
  const end = texts.length - (texts.at(-2) === ';' ? 2 : 1)
  if (texts.at(-1) === '}' && texts[end - 1] === 'return') drop(end - 1, texts.length - 1)
}

const LEAVES = /^(?:return|break|continue|yield)$/
const CLOSES = /^[)\]}]$/

/** Whether there is such a token outside of inner brackets. */
export function includes({ texts, pairs }: Tokens, start: number, end: number, text: RegExp): boolean {
  for (let at = start; at < end; at = Math.max(at, pairs[at]!) + 1) if (text.test(texts[at]!)) return true
  return false
}

const BEFORE_TUPLE = /^(?:and|else|if|in|not|or|return|yield)$|[^\w$)\]]$/

/** Whether a comma makes a tuple: `(order,)` */
function makesTuple(tokens: Tokens, comma: number, left: Uint8Array): boolean {
  const { texts, pairs } = tokens
  const open = pairs[comma + 1]!
  // In `atom<Order>(…)`, the type has been removed.
  const before = open > 0 ? left.lastIndexOf(1, open - 1) : -1
  return texts[open] === '(' && BEFORE_TUPLE.test(texts[before] ?? '') && !includes(tokens, open + 1, comma, /^,$/)
}

export const withoutPunctuation: Step = (tokens, drop, left) => {
  const { texts } = tokens
  for (let at = 0; at < texts.length; at++) {
    const text = texts[at]!
    if (text !== ';' && text !== ',') continue
    const [before, after] = [at > 0 ? texts[at - 1]! : '', texts[at + 1] ?? '']
    // `return; send()` and `return send()` differ, and so do `a; (b)` and `a(b)`.
    const isIdle = text === ';' && !/^[([]$/.test(after) && (!LEAVES.test(before) || after === '}')
    if (isIdle || (text === ',' && CLOSES.test(after) && !makesTuple(tokens, at, left))) drop(at)
  }
}
