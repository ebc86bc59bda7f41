import type { Step } from './idle-code.ts'

// `5`, `total`, `len(orders)`
const LIMIT = /^(?:len \( )?(\w+)(?: \))?$/

/** `for i := 0; i < 5; i++` and `for i := range 5` are the same, unless the loop changes `i` or the limit. */
export const withoutCounting: Step = ({ texts, pairs }, drop) => {
  for (const [at, text] of texts.entries()) {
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
