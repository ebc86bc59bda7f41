import type { LanguageId } from '../../../common/records/profile.ts'
import { READERS } from '../../packs/registry.ts'
import { NO_CODE } from '../../packs/shared/code.ts'

/** The words and signs of a piece of code, without comments. */
export interface Tokens {
  texts: readonly string[]
  /** Whether each token is the first on its line. */
  firsts: readonly boolean[]
  /** The positions of matching brackets; -1 for other tokens. */
  pairs: Int32Array
}

// The end of a statement in Python, with the level of the next one
export const LINE = '\n'
const SIGNS = String.raw`[\w$]+|=>|\.{3}|\?\.|\?\?|&&|\|\||:=|[=!]==?|[<>]=|[-+*/%|&^]=|\S`
// The text before the end of an element: `>Save as draft</a>`
const JSX_TEXT = String.raw`(?<=[>}])(?<written>[^<>{}]+)(?=<\/)`
const TOKENS = {
  script: new RegExp(`${JSX_TEXT}|${NO_CODE.script.source}|${SIGNS}`, 'g'),
  python: new RegExp(`${NO_CODE.python.source}|${SIGNS}`, 'g'),
}
const COMMENT = { script: /^\/[/*]/, python: /^#/ }
// A line break after them ends the statement.
const ENDS_STATEMENT = /^(?:return|break|continue|yield)$/
const STRING = /^["'`]/
// `${order.id}` in template strings, `{order.id}` in Python
const VALUES = { script: /\$\{((?:[^{}]|\{[^{}]*\})*)\}/, python: /\{([^{}]*)\}/ }
const HAS_VALUES = /^[rb]?f[rb]?$/i

export function tokensOf(code: string, language: LanguageId): Tokens {
  const { syntax } = READERS[language]
  const [texts, firsts]: [string[], boolean[]] = [[], []]
  const add = (text: string, isFirst: boolean) => {
    texts.push(text)
    firsts.push(isFirst)
  }
  const indents: number[] = []
  const addAll = (code: string, isValue = false) => {
    let end = 0
    let depth = 0
    let isFirst = !isValue
    for (const { 0: text, index, groups } of code.matchAll(TOKENS[syntax])) {
      isFirst ||= !isValue && code.slice(end, index).includes('\n')
      end = index + text.length
      if (groups?.written) {
        if (text.trim()) add(`"${text.trim().replace(/\s+/g, ' ')}`, isFirst)
        continue
      }
      // `<a>https://quillo.dev {name}</a>`
      if (COMMENT[syntax].test(text) && (syntax === 'python' || code[index - 1] !== ':')) {
        isFirst ||= !isValue && text.includes('\n')
        continue
      }
      if (syntax === 'script' && isFirst && text !== ';' && ENDS_STATEMENT.test(texts.at(-1) ?? '')) add(';', false)
      if (syntax === 'python' && isFirst && depth === 0 && texts.at(-1) !== '\\') {
        const indent = index - code.lastIndexOf('\n', index) - 1
        while (indents.length > 0 && indents.at(-1)! >= indent) indents.pop()
        add(`${LINE}${indents.push(indent)}`, false)
      }
      if ('([{'.includes(text)) depth++
      else if (')]}'.includes(text)) depth--
      if (STRING.test(text)) addString(text, isFirst)
      else add(text, isFirst)
      isFirst = false
    }
  }
  const addString = (text: string, isFirst: boolean) => {
    // In Go, 'a' is a number, and `\n` isn't a line break.
    if (language === 'go' && /^'|^`[\s\S]*\\/.test(text)) return add(text, isFirst)
    const content = text.replace(/^(?:"""|'''|["'`])|(?:"""|'''|["'`])$/g, '')
    const hasValues = syntax === 'python' ? HAS_VALUES.test(texts.at(-1) ?? '') : language !== 'go' && text[0] === '`'
    for (const [at, part] of (hasValues ? content.split(VALUES[syntax]) : [content]).entries()) {
      if (at % 2 === 0) add(`"${part}`, isFirst && at === 0)
      else addAll(part, true)
    }
  }
  addAll(code)
  return { texts, firsts, pairs: pairsIn(texts) }
}

const CLOSING: Readonly<Record<string, string>> = { '(': ')', '[': ']', '{': '}' }

function pairsIn(texts: readonly string[]): Int32Array {
  const pairs = new Int32Array(texts.length).fill(-1)
  const open: number[] = []
  for (const [at, text] of texts.entries()) {
    if (text.length > 1) continue
    if (CLOSING[text]) open.push(at)
    else if (')]}'.includes(text)) {
      const start = open.pop()
      if (start === undefined || CLOSING[texts[start]!] !== text) return pairs
      pairs[start] = at
      pairs[at] = start
    }
  }
  return pairs
}
