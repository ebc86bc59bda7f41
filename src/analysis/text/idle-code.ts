import { LINE, type Tokens } from './code-tokens.ts'

export const WORD = /^[\w$]/

/** Leaves out the tokens from `start` to before `end`; a single one without `end`. */
type Drop = (start: number, end?: number) => void
/** `left` has a 1 for each token that hasn't been left out yet. */
export type Step = (tokens: Tokens, drop: Drop, left: Uint8Array) => void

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

export const withoutLogging: Step = (tokens, drop) => {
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

// In tokens
const MOST_IN_CONDITION = 200
const PURE = /^(?:Is|As|AsType)$/

/** Leaves out conditions of which only log messages depended: `if err := send(); err != nil {` becomes `send()`. */
export const withoutEmptyConditions: Step = ({ texts, pairs }, drop, left) => {
  for (const [at, text] of texts.entries()) {
    if (text !== 'if' || texts[at - 1] === 'else') continue
    let open = texts[at + 1] === '(' ? pairs[at + 1]! + 1 : at + 1
    if (open > at + 1 && texts[open] !== '{') continue
    while (open < Math.min(texts.length, at + MOST_IN_CONDITION) && !/^[{)}]$/.test(texts[open]!))
      open = Math.max(open, pairs[open]!) + 1
    const close = texts[open] === '{' ? pairs[open]! : -1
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

export const withoutPunctuation: Step = ({ texts }, drop) => {
  for (const [at, text] of texts.entries())
    if (text === ';' || (text === ',' && /^[)\]}]$/.test(texts[at + 1] ?? ''))) drop(at)
}
