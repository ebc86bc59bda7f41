import { addTo } from '../../../common/group-by.ts'
import type { LanguageId } from '../../../common/records/profile.ts'
import { isWord, LINE, type Tokens, withPairs } from './code-tokens.ts'
import { hasEffect, includes, type Step, withoutLogging } from './idle-code.ts'

/** Returns code without needless variables, `else` and conditions; undefined if it has none. */
export function simplerCode(tokens: Tokens, language: LanguageId): Tokens | undefined {
  const simpler = SIMPLIFY[language].reduce((code, simplify) => simplify(code, language) ?? code, tokens)
  return simpler === tokens ? undefined : simpler
}

const PARAMETER = '$0'

/** `({ id }) => id` becomes `($0) => $0.id`. */
function withPlainParameters({ texts, firsts, pairs }: Tokens): Tokens | undefined {
  const members = new Map<number, string>()
  const dropped = new Uint8Array(texts.length)
  for (const [at, text] of texts.entries()) {
    const [open, close] = [at + 1, pairs[at + 1] ?? -1]
    const arrow = pairs[at]! + 1
    if (text !== '(' || texts[open] !== '{' || close < 0 || close + 2 !== arrow || texts[arrow] !== '=>') continue
    const names = texts.slice(open + 1, close).filter((each) => each !== ',')
    const isInner = members.size > 0 && at <= Math.max(...members.keys())
    if (isInner || !names.every(isWord) || names.length < 1) continue
    const end = texts[arrow + 1] === '{' ? pairs[arrow + 1]! : endOfArrow({ texts, firsts, pairs }, arrow + 1)
    for (let use = arrow + 1; use < end; use++)
      if (names.includes(texts[use]!) && !DOT.test(texts[use - 1]!) && texts[use + 1] !== ':')
        members.set(use, texts[use]!)
    dropped.fill(1, open + 1, close + 1)
    members.set(open, '')
  }
  if (members.size === 0) return undefined
  return withPairs(
    texts.flatMap((text, at) => {
      if (dropped[at]) return []
      const member = members.get(at)
      if (member === undefined) return [[text, firsts[at]!] as const]
      const isShort =
        /^[{,]$/.test(texts[at - 1]!) && /^[,}]$/.test(texts[at + 1] ?? '') && isInObject(pairs, texts, at)
      return [
        ...(isShort && member
          ? ([
              [text, false],
              [':', false],
            ] as const)
          : []),
        [PARAMETER, firsts[at]!] as const,
        ...(member
          ? ([
              ['.', false],
              [member, false],
            ] as const)
          : []),
      ]
    }),
  )
}

/** `(order) => { return order.id }` becomes `(order) => order.id`, and an object gets parentheses. */
function withShortArrows(tokens: Tokens): Tokens | undefined {
  const { texts, pairs, firsts } = tokens
  const shorter = new Map<number, string>()
  for (const [at, text] of texts.entries()) {
    if (text !== '{' || texts[at - 1] !== '=>' || texts[at + 1] !== 'return' || /^[;}]$/.test(texts[at + 2]!)) continue
    const end = endOfStatement(tokens, at + 2)
    const close = pairs[at]!
    if (nextStatement(tokens, end) < close) continue
    const isObject = texts[at + 2] === '{' && pairs[at + 2] === end - 1
    shorter.set(at + 1, '')
    if (end < close) shorter.set(end, '')
    shorter.set(at, isObject ? '(' : '').set(close, isObject ? ')' : '')
  }
  if (shorter.size === 0) return undefined
  return withPairs(
    texts.flatMap((text, at) => {
      const now = shorter.get(at) ?? text
      return now ? [[now, firsts[at]!] as const] : []
    }),
  )
}

const isInObject = (pairs: Tokens['pairs'], texts: readonly string[], at: number): boolean =>
  texts[pairs.findLastIndex((to, open) => open < at && to > at)] === '{'

/** Returns the position after the expression that an arrow function returns. */
function endOfArrow({ texts, pairs }: Tokens, start: number): number {
  let at = start
  while (at < texts.length && !/^[,;)\]}]$/.test(texts[at]!)) at = Math.max(at, pairs[at]!) + 1
  return at
}

const DOT = /^\??\.$/
const BEFORE_CHAIN = /^(?:[([{,;=?:]|&&|\|\||\?\?|=>|return)$/

/** `order && order.note` becomes `order?.note`, and `!order || !order.note` becomes `!order?.note`. */
function withOptionalChains({ texts, firsts }: Tokens): Tokens | undefined {
  const kept: [text: string, isFirst: boolean][] = []
  const before = (at: number) => kept[at]?.[0] ?? ''
  for (let at = 0; at < texts.length; at++) {
    const signs = texts[at] === '&&' ? 0 : 1
    if ((signs === 0 || texts[at] === '||') && isWord(before(kept.length - 1))) {
      let start = kept.length - 1
      while (DOT.test(before(start - 1)) && isWord(before(start - 2))) start -= 2
      const next = at + 1 + signs
      const end = next + kept.length - start
      const isSame = kept.slice(start).every(([text], index) => {
        const other = texts[next + index]!
        return text === other || (DOT.test(text) && DOT.test(other))
      })
      const isNegated = signs === 0 || (before(start - 1) === '!' && texts[at + 1] === '!')
      const isWhole = kept[start - signs]?.[1] || BEFORE_CHAIN.test(before(start - signs - 1))
      if (isSame && isNegated && isWhole && texts[end] === '.') {
        kept.push(['?.', false])
        at = end
        continue
      }
    }
    kept.push([texts[at]!, firsts[at]!])
  }
  return kept.length < texts.length ? withPairs(kept) : undefined
}

/** `if err := pay(); err != nil {` becomes `err := pay()` and `if err != nil {`. */
function withOwnErrors(tokens: Tokens): Tokens | undefined {
  const { pairs } = tokens
  const [texts, firsts] = [[...tokens.texts], [...tokens.firsts]]
  const dropped = new Set<number>()
  let isSame = true
  for (let at = 0; at < tokens.texts.length; at++) {
    const text = tokens.texts[at]!
    if (text === 'if' && texts[at - 1] !== 'else') {
      let end = at + 1
      while (end < texts.length && !/^[;{]$/.test(texts[end]!)) end = Math.max(end, pairs[end]!) + 1
      if (texts[end] !== ';') continue
      dropped.add(at)
      texts[end] = 'if'
      firsts[at + 1] = firsts[end] = true
    } else if (text === 'err' && firsts[at] && texts[at + 1] === '=') {
      // The error may have been declared before.
      const next = endOfStatement(tokens, at + 2)
      if (tokens.texts.slice(next, next + 3).join(' ') !== 'if err !=') continue
      texts[at + 1] = ':='
      isSame = false
    }
  }
  if (isSame && dropped.size === 0) return undefined
  return withPairs(texts.flatMap((text, at) => (dropped.has(at) ? [] : [[text, firsts[at]!] as const])))
}

const LEAVES = /^(?:return|throw|raise|continue|break|panic)$/
const GOES_ON = /^(?:[-+*/%&|^=<>?:.,)\]}]|[&|?=!<>][&|?=.].*|=>|instanceof|in|of|as|satisfies)$/
const EXPECTS_MORE = /^(?:[-+*/%&|^=<>?:.,([{!]|[&|?=!<>][&|?=.].*|:=|=>|return|await|new|instanceof|in|of|as|typeof)$/

/** Returns the position after the statement at `start`: that of a semicolon, of the next statement or of a bracket. */
function endOfStatement({ texts, pairs, firsts }: Tokens, start: number): number {
  let at = start
  while (at < texts.length) {
    const text = texts[at]!
    if (text === ';' || text.startsWith(LINE) || (pairs[at]! >= 0 && pairs[at]! < at)) return at
    if (at > start && firsts[at] && !GOES_ON.test(text) && !EXPECTS_MORE.test(texts[at - 1]!)) return at
    at = Math.max(at, pairs[at]!) + 1
  }
  return at
}

/** Returns the position of the next statement. */
const nextStatement = ({ texts }: Tokens, end: number): number =>
  texts[end] === ';' || texts[end]?.startsWith(LINE) ? end + 1 : end

interface Declaration {
  name: string
  /** The position of the value. */
  value: number
}

/** Returns the variable that the statement at `at` declares. */
function declarationAt({ texts, pairs, firsts }: Tokens, at: number, language: LanguageId): Declaration | undefined {
  if (language === 'typescript') {
    if (texts[at] !== 'const' || !isWord(texts[at + 1])) return undefined
    let value = at + 2
    if (texts[value] === ':')
      while (value < texts.length && !/^[=;]$/.test(texts[value]!)) value = Math.max(value, pairs[value]!) + 1
    return texts[value] === '=' ? { name: texts[at + 1]!, value: value + 1 } : undefined
  }
  const isStart = language === 'go' ? firsts[at] : at > 0 && texts[at - 1]!.startsWith(LINE)
  const sign = language === 'go' ? ':=' : '='
  return isStart && isWord(texts[at]) && texts[at + 1] === sign ? { name: texts[at]!, value: at + 2 } : undefined
}

/** Leaves out log messages, and the variables that only they use. */
export const withoutLogMessages =
  (language: LanguageId): Step =>
  (tokens, drop, left) => {
    const { texts } = tokens
    const uses = new Map<string, number[]>()
    const dropMessage = (start: number, end = start + 1) => {
      for (const text of texts.slice(start, end)) if (isWord(text)) uses.set(text, [])
      drop(start, end)
    }
    withoutLogging(tokens, dropMessage, left)
    if (uses.size === 0) return
    for (let at = 0; at < texts.length; at++) if (left[at]) uses.get(texts[at]!)?.push(at)
    for (const [at = -1, ...others] of uses.values()) {
      const start = language === 'typescript' ? at - 1 : at
      const found = others.length === 0 ? declarationAt(tokens, start, language) : undefined
      const end = found ? endOfStatement(tokens, found.value) : 0
      if (found && !hasEffect(texts, found.value, end)) drop(language === 'python' ? start - 1 : start, end)
    }
  }

const REPEATS = /^(?:=>|for|while|function|func|lambda|async|def)$/
const BEFORE_VALUE = /^(?:[(,=[{:]|:=|=>|return|if|await)$/
const AFTER_VALUE = /^(?:[),;\]}:]|)$/
const OPERATOR = /^(?:[-+*/%&|^<>?]|[&|?=!<>][&|?=].*|await|new|not|and|or|if|else|in|is|function|async|yield|=>)$/
// The code after them may not run: `isPaid && send()`
const DECIDES = /^(?:\?[?.]?|&&|\|\||and|or|if|else|case)$/
const BLOCK = /^(?:if|switch|select|try|do)$/

/** Whether the code at `use` only runs under a condition of the statement from `start` to `end`, or where errors are caught. */
function isConditional(
  texts: readonly string[],
  start: number,
  use: number,
  end: number,
  language: LanguageId,
): boolean {
  const before = texts.slice(start + 1, use)
  return (
    before.some((text) => DECIDES.test(text)) ||
    (BLOCK.test(texts[start]!) && before.includes('{')) ||
    (language === 'python' && texts.slice(use, end).includes('if'))
  )
}

/** `const order = find(id); return order` becomes `return find(id)`. The variable has to be used once, right after it. */
function withoutVariables(tokens: Tokens, language: LanguageId): Tokens | undefined {
  const { texts, pairs } = tokens
  const isVariable = (at: number) => texts[at - 1] !== '.' && texts[at - 1] !== '?.'
  const uses = new Map<string, number[]>()
  for (let at = 0; at < texts.length; at++) if (isWord(texts[at]) && isVariable(at)) addTo(uses, texts[at]!, at)
  const values = new Map<number, [start: number, end: number]>()
  const dropped = new Uint8Array(texts.length)
  for (let at = 0; at < texts.length; at++) {
    const found = declarationAt(tokens, at, language)
    const [, use = -1, ...others] = (found && uses.get(found.name)) ?? []
    if (!found || use < 0 || others.length > 0) continue
    const end = endOfStatement(tokens, found.value)
    const next = nextStatement(tokens, end)
    const last = endOfStatement(tokens, next)
    if (end === found.value || use < next || use >= last) continue
    if (hasEffect(texts, found.value, end) && isConditional(texts, next, use, last, language)) continue
    const before = texts.slice(next, use)
    // Something else would run first, or the value would be computed repeatedly.
    if (before.some((text) => text === ')' || REPEATS.test(text))) continue
    const isWhole = BEFORE_VALUE.test(texts[use - 1] ?? '') || (texts[use - 1] ?? '').startsWith(LINE)
    const after = texts[use + 1] ?? ''
    // Called as a method, the function would know its object.
    if (after === '(' || includes(tokens, found.value, end, /^,$/)) continue
    let isChain = true
    for (let part = found.value; part < end; part = Math.max(part, pairs[part]!) + 1)
      isChain &&= !OPERATOR.test(texts[part]!)
    if (!isChain && !(isWhole && (AFTER_VALUE.test(after) || after.startsWith(LINE) || tokens.firsts[use + 1])))
      continue
    values.set(use, [found.value, end])
    dropped.fill(1, language === 'python' ? at - 1 : at, language === 'python' ? end : next)
  }
  if (values.size === 0) return undefined
  const kept: [text: string, isFirst: boolean][] = []
  const add = (start: number, end: number, isInlined: boolean) => {
    for (let at = start; at < end; at++) {
      const value = values.get(at)
      if (value) {
        // `{ order }` becomes `{ order: find(id) }`.
        const isShort = language === 'typescript' && /^[{,]$/.test(texts[at - 1]!) && /^[,}]$/.test(texts[at + 1] ?? '')
        if (isShort && isInObject(pairs, texts, at)) kept.push([texts[at]!, false], [':', false])
        add(...value, true)
      } else if (isInlined || !dropped[at]) kept.push([texts[at]!, !isInlined && tokens.firsts[at]!])
    }
  }
  add(0, texts.length, false)
  return withPairs(kept)
}

const HAS_BLOCK = /^(?:if|for|while)$/

/** `if (…) { return a }` becomes `if (…) return a;`. */
function withoutBlocks(tokens: Tokens): Tokens | undefined {
  const { texts, pairs, firsts } = tokens
  const braces = new Set<number>()
  for (let at = 1; at < texts.length; at++) {
    const before = texts[at - 1]!
    const isBlock = before === 'else' || (before === ')' && HAS_BLOCK.test(texts[pairs[at - 1]! - 1] ?? ''))
    // An `else` after the braces would belong to an `if` in them.
    if (texts[at] !== '{' || !isBlock || pairs[at]! <= at + 1 || HAS_BLOCK.test(texts[at + 1]!)) continue
    if (nextStatement(tokens, endOfStatement(tokens, at + 1)) >= pairs[at]!) braces.add(at).add(pairs[at]!)
  }
  if (braces.size === 0) return undefined
  return withPairs(
    texts.flatMap((text, at) => {
      if (!braces.has(at)) return [[text, firsts[at]!] as const]
      return text === '{' || texts[at - 1] === ';' ? [] : [[';', false] as const]
    }),
  )
}

/** `if (…) { return a } else { b() }` becomes `if (…) { return a } b()`. */
function withoutElse(tokens: Tokens, language: LanguageId): Tokens | undefined {
  const { texts, pairs, firsts } = tokens
  if (!texts.some((text) => text === 'else' || text === 'elif')) return undefined
  return language === 'python' ? withoutPythonElse(tokens) : withoutElseBlocks({ texts, pairs, firsts })
}

function withoutElseBlocks(tokens: Tokens): Tokens | undefined {
  const { texts, pairs, firsts } = tokens
  const dropped = new Set<number>()
  const leaves = (open: number, close: number) => {
    for (let at = open + 1; at < close; ) {
      const end = endOfStatement(tokens, at)
      if (LEAVES.test(texts[at]!)) return nextStatement(tokens, end) >= close
      at = Math.max(nextStatement(tokens, end), at + 1)
    }
    return false
  }
  for (let at = 0; at < texts.length; at++) {
    const text = texts[at]!
    if (text !== 'else' || texts[at - 1] !== '}') continue
    const open = pairs[at - 1]!
    let start = open - 1
    while (start >= 0 && texts[start] !== 'if' && !/^[;{}]$/.test(texts[start]!))
      start = pairs[start]! >= 0 && pairs[start]! < start ? pairs[start]! - 1 : start - 1
    if (texts[start] !== 'if' || (texts[start - 1] === 'else' && !dropped.has(start - 1)) || !leaves(open, at - 1))
      continue
    dropped.add(at)
    if (texts[at + 1] === '{' && pairs[at + 1]! > 0) dropped.add(at + 1).add(pairs[at + 1]!)
  }
  if (dropped.size === 0) return undefined
  return withPairs(
    texts.flatMap((text, at) => (dropped.has(at) ? [] : [[text, firsts[at]! || dropped.has(at - 1)] as const])),
  )
}

function withoutPythonElse({ texts, firsts }: Tokens): Tokens | undefined {
  const now = [...texts]
  const lines = texts.flatMap((text, at) => (text.startsWith(LINE) ? at : []))
  const levelOf = (at: number) => Number(now[at]!.slice(LINE.length))
  const dropped = new Set<number>()
  for (const [index, line] of lines.entries()) {
    const word = texts[line + 1] ?? ''
    if (!/^(?:elif|else)$/.test(word) || index === 0) continue
    const level = levelOf(line)
    const head = lines.slice(0, index).findLast((each) => levelOf(each) <= level)
    // The last line of the block above
    const last = lines.slice(0, index).findLast((each) => levelOf(each) === level + 1)
    if (head === undefined || last === undefined || last < head || now[head + 1] !== 'if') continue
    if (!LEAVES.test(texts[last + 1] ?? '')) continue
    if (word === 'elif') now[line + 1] = 'if'
    else {
      for (const at of [line, line + 1, line + 2]) dropped.add(at)
      for (const inner of lines.slice(index + 1)) {
        if (levelOf(inner) <= level) break
        now[inner] = `${LINE}${levelOf(inner) - 1}`
      }
    }
  }
  const isChanged = dropped.size > 0 || now.some((text, at) => text !== texts[at])
  return isChanged
    ? withPairs(now.flatMap((text, at) => (dropped.has(at) ? [] : [[text, firsts[at]!] as const])))
    : undefined
}

const SIMPLIFY: Readonly<
  Record<LanguageId, readonly ((tokens: Tokens, language: LanguageId) => Tokens | undefined)[]>
> = {
  typescript: [withPlainParameters, withShortArrows, withOptionalChains, withoutElse, withoutVariables, withoutBlocks],
  python: [withoutElse, withoutVariables],
  go: [withOwnErrors, withoutElse, withoutVariables],
}
