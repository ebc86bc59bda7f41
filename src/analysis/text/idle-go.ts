import { isWord } from './code-tokens.ts'
import type { Step } from './idle-code.ts'

// `5`, `total`, `len(orders)`
const LIMIT = /^(?:len \( )?(\w+)(?: \))?$/

/** `for i := 0; i < 5; i++` and `for i := range 5` are the same, unless the loop changes `i` or the limit. */
export const withoutCounting: Step = ({ texts, pairs }, drop) => {
  for (let at = 0; at < texts.length; at++) {
    const text = texts[at]!
    if (text !== 'for' || texts[at + 2] !== ':=') continue
    if (texts[at + 3] === 'range') drop(at + 3)
    const name = texts[at + 1]!
    const last = texts.indexOf(';', at + 5)
    if (texts.slice(at + 3, at + 7).join(' ') !== `0 ; ${name} <`) continue
    if (texts.slice(last + 1, last + 5).join(' ') !== `${name} + + {`) continue
    const [, limit] = LIMIT.exec(texts.slice(at + 7, last).join(' ')) ?? []
    const body = texts.slice(last + 5, pairs[last + 4]).join(' ')
    if (
      !limit ||
      new RegExp(`(?<!\\. )\\b(?:${name}|${limit})(?: , [\\w.]+)* (?:[-+*/%|&^]?=|\\+ \\+|- -)(?: |$)`).test(body)
    )
      continue
    drop(at + 3, at + 7)
    drop(last, last + 4)
  }
}

/**
 * Leaves out the types of functions' results, and the packages of their parameters' types. The code of a function shows
 * whether it treats them differently.
 */
export const withoutSignatureTypes: Step = ({ texts, pairs }, drop) => {
  for (let at = 0; at < texts.length; at++) {
    const text = texts[at]!
    if (text !== 'func') continue
    // `func (s *Shop) Pay(`
    const receiver = at === 0 && texts[1] === '(' ? pairs[1]! : at
    const open = texts.indexOf('(', receiver + 1)
    const close = pairs[open] ?? -1
    if (close < 0) continue
    for (let part = open + 1; part < close; part++)
      if (isWord(texts[part]) && texts[part + 1] === '.') drop(part, part + 2)
    const body = texts[close + 1] === '(' ? pairs[close + 1]! + 1 : texts.indexOf('{', close)
    // `(total int, err error)`
    const isNamed = texts[close + 1] === '(' && isWord(texts[close + 2]) && isWord(texts[close + 3])
    if (texts[body] === '{' && !isNamed) drop(close + 1, body)
  }
}

/** Leaves out the texts of messages before an exit: `log.Fatalf("starting: %v", err)`. */
export const withoutExitMessages: Step = ({ texts, pairs }, drop) => {
  for (let at = 2; at < texts.length; at++) {
    if (!/^Fatal(?:f|ln)?$/.test(texts[at]!) || texts[at + 1] !== '(' || !/^log(?:ger)?$/i.test(texts[at - 2]!))
      continue
    for (let part = at + 2; part < pairs[at + 1]!; part++) if (texts[part]![0] === '"') drop(part)
  }
}

/** Leaves out a context that is only passed on: `s.repo.Find(ctx, id)`. */
export const withoutContext: Step = ({ texts, firsts, pairs }, drop) => {
  for (let at = 0; at < texts.length; at++) {
    const text = texts[at]!
    if (text !== 'ctx') continue
    const isParameter = texts.slice(at + 1, at + 4).join('') === 'context.Context'
    const next = at + (isParameter ? 4 : 1)
    if (texts[at - 1] === '(' && /^[,)]$/.test(texts[next] ?? '')) drop(at, texts[next] === ',' ? next + 1 : next)
    if (!firsts[at] || texts[at + 1] !== ':=') continue
    // `ctx := c.Request().Context()`
    let end = at + 2
    while (end < texts.length && !firsts[end]) end = Math.max(end, pairs[end]!) + 1
    if (texts.slice(end - 4, end).join('') === '.Context()') drop(at, end)
  }
}

// An empty string is a single quote.
const ZERO = /^(?:0|false|nil|")$/

/** `Config{Limit: 5, IsOpen: false}` and `Config{Limit: 5}` are the same. */
export const withoutZeroFields: Step = ({ texts }, drop) => {
  for (let at = 2; at < texts.length - 2; at++) {
    if (texts[at] !== ':' || !ZERO.test(texts[at + 1]!) || !/^[,}]$/.test(texts[at + 2]!)) continue
    const before = texts[at - 2]!
    if (before === ',') drop(at - 2, at + 2)
    else if (before === '{') drop(at - 1, texts[at + 2] === ',' ? at + 3 : at + 2)
  }
}
