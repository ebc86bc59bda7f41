import type { Step } from './idle-code.ts'

/** `interface{}` and `any` are the same. */
export const withoutEmptyInterfaces: Step = ({ texts }, drop) => {
  for (const [at, text] of texts.entries())
    if (text === 'any') drop(at)
    else if (text === 'interface' && texts[at + 1] === '{' && texts[at + 2] === '}') drop(at, at + 3)
}

/** `for i := 0; i < 5; i++` and `for i := range 5` are the same. */
export const withoutCounting: Step = ({ texts }, drop) => {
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
