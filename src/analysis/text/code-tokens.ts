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
// A line break with the indentation of the next line
const BREAK = String.raw`\n[^\S\n]*`
const SIGNS = String.raw`[\w$]+|=>|\.{3}|\?\.|\?\?|&&|\|\||:=|[=!]==?|[<>]=|[-+*/%|&^]=|\S`
// The text before the end of an element, `>Save as draft</a>`, is marked with characters that no code contains.
const JSX_TEXT = /(?<=[>}])[^<>{}]+(?=<\/)/g
const [MARK, END] = ['\uE000', '\uE001']
// `<a>https://quillo.dev {name}</a>` contains no comment.
const ADDRESS = String.raw`:\/\/.*`
const TOKENS = {
  script: new RegExp(`${MARK}[^${END}]*${END}|${ADDRESS}|${NO_CODE.script.source}|${BREAK}|${SIGNS}`, 'g'),
  python: new RegExp(`${NO_CODE.python.source}|${BREAK}|${SIGNS}`, 'g'),
}
const COMMENT = { script: /^\/[/*]/, python: /^#/ }
// A line break after them ends the statement.
const ENDS_STATEMENT = /^(?:return|break|continue|yield)$/
const STRING = /^["'`]/
const BACKSLASH = '\\'
// `${order.id}` in template strings, `{order.id}` in Python
const VALUES = { script: /\$\{((?:[^{}]|\{[^{}]*\})*)\}/, python: /\{([^{}]*)\}/ }
const HAS_VALUES = /^[rb]?f[rb]?$/i

/** Whether a token is a word or a number. It is called too often for a regular expression. */
export function isWord(text = ''): boolean {
  const code = text.charCodeAt(0)
  return (code > 96 && code < 123) || (code > 64 && code < 91) || (code > 47 && code < 58) || code === 95 || code === 36
}

export function tokensOf(code: string, language: LanguageId): Tokens {
  const { syntax } = READERS[language]
  const isPython = syntax === 'python'
  const [texts, firsts]: [string[], boolean[]] = [[], []]
  const add = (text: string, isFirst: boolean) => {
    texts.push(text)
    firsts.push(isFirst)
  }
  const indents: number[] = []
  const addAll = (code: string, isValue = false) => {
    let depth = 0
    let isFirst = !isValue
    let indent = code.search(/\S|$/)
    for (const text of code.match(TOKENS[syntax]) ?? []) {
      const isSign = !isWord(text)
      if (isSign && text[0] === '\n') {
        isFirst = !isValue
        indent = text.length - 1
        continue
      }
      if (isSign && text[0] === MARK) {
        const written = text.slice(1, -1).trim()
        if (written) add(`"${written.replace(/\s+/g, ' ')}`, isFirst)
        continue
      }
      if (isSign && COMMENT[syntax].test(text)) {
        isFirst ||= !isValue && text.includes('\n')
        continue
      }
      if (!isPython && isFirst && text !== ';' && ENDS_STATEMENT.test(texts.at(-1) ?? '')) add(';', false)
      if (isPython && isFirst && depth === 0 && texts.at(-1) !== BACKSLASH) {
        while (indents.length > 0 && indents.at(-1)! >= indent) indents.pop()
        add(`${LINE}${indents.push(indent)}`, false)
      }
      if (isPython && isSign) depth += OPENING.includes(text) ? 1 : CLOSING.includes(text) ? -1 : 0
      if (isSign && STRING.test(text)) addString(text, isFirst)
      else if (isSign && text.startsWith('://')) {
        add(':', isFirst)
        add(text.slice(1), false)
      } else add(text, isFirst)
      isFirst = false
    }
  }
  const addString = (text: string, isFirst: boolean) => {
    // In Go, 'a' is a number, and `\n` isn't a line break.
    if (language === 'go' && /^'|^`[\s\S]*\\/.test(text)) return add(text, isFirst)
    const content = text.replace(/^(?:"""|'''|["'`])|(?:"""|'''|["'`])$|\\(?=["'])/g, '')
    const hasValues = syntax === 'python' ? HAS_VALUES.test(texts.at(-1) ?? '') : language !== 'go' && text[0] === '`'
    for (const [at, part] of (hasValues ? content.split(VALUES[syntax]) : [content]).entries()) {
      if (at % 2 === 0) add(`"${part}`, isFirst && at === 0)
      else addAll(part, true)
    }
  }
  addAll(isPython || !code.includes('</') ? code : code.replace(JSX_TEXT, (text) => `${MARK}${text}${END}`))
  return { texts, firsts, pairs: pairsIn(texts) }
}

export const withPairs = (tokens: readonly (readonly [text: string, isFirst: boolean])[]): Tokens => {
  const texts = tokens.map(([text]) => text)
  return { texts, firsts: tokens.map(([, isFirst]) => isFirst), pairs: pairsIn(texts) }
}

const OPENING = '([{'
const CLOSING = ')]}'

function pairsIn(texts: readonly string[]): Int32Array {
  const pairs = new Int32Array(texts.length).fill(-1)
  const open: number[] = []
  for (let at = 0; at < texts.length; at++) {
    const text = texts[at]!
    if (text.length > 1 || isWord(text)) continue
    if (OPENING.includes(text)) open.push(at)
    else if (CLOSING.includes(text)) {
      const start = open.pop()
      if (start === undefined || OPENING.indexOf(texts[start]!) !== CLOSING.indexOf(text)) return pairs
      pairs[start] = at
      pairs[at] = start
    }
  }
  return pairs
}
