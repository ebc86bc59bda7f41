import { addTo } from '../../../common/group-by.ts'
import type { LanguageId } from '../../../common/records/profile.ts'
import { isWord, LINE, type Tokens, tokensOf, withPairs } from './code-tokens.ts'
import {
  parametersAt,
  type Step,
  withoutEmptyConditions,
  withoutLastReturn,
  withoutLogging,
  withoutPunctuation,
} from './idle-code.ts'
import {
  withoutContext,
  withoutCounting,
  withoutExitMessages,
  withoutSignatureTypes,
  withoutZeroFields,
} from './idle-go.ts'
import {
  BLOCK,
  importsIn,
  withoutAnnotations,
  withoutIdleLines,
  withoutParentheses,
  withoutReasons,
  withoutResultType,
  withoutUnusedExceptions,
  withoutVariableTypes,
} from './idle-python.ts'
import {
  withoutArrowParentheses,
  withoutDescriptions,
  withoutFunctionForms,
  withoutModifiers,
  withoutRadix,
  withoutTypes,
  withoutUndefined,
  withoutUnusedErrors,
  withoutValueParentheses,
} from './idle-script.ts'
import { withModernGo } from './modern-go.ts'
import { withModernForms } from './modern-python.ts'
import { simplerCode, withoutLogMessages } from './simpler-code.ts'

export interface Effect {
  /** The remaining tokens. Names of members, keys and arguments start with a dot, unlike those of variables. */
  texts: readonly string[]
  /** The variables that the function declares, unless it uses others with the same name. */
  variables: ReadonlySet<string>
  /** The imports inside of the function. */
  imports: readonly string[]
}

// Larger functions are rarely refactored without an effect.
const MOST_TOKENS = 20_000

const STEPS: Readonly<Record<LanguageId, readonly Step[]>> = {
  typescript: [
    withoutModifiers,
    withoutTypes,
    withoutUndefined,
    withoutDescriptions,
    withoutRadix,
    withoutArrowParentheses,
    withoutFunctionForms,
    withoutValueParentheses,
    withoutLogMessages('typescript'),
    withoutUnusedErrors,
    withoutLastReturn,
    withoutPunctuation,
    withoutEmptyConditions,
  ],
  python: [
    withoutResultType,
    withoutLogMessages('python'),
    withoutUnusedExceptions,
    withoutReasons,
    withoutIdleLines,
    withoutParentheses,
    withoutVariableTypes,
    withoutPunctuation,
  ],
  go: [
    withoutSignatureTypes,
    withoutContext,
    withoutCounting,
    withoutZeroFields,
    withoutExitMessages,
    withoutLogMessages('go'),
    withoutLastReturn,
    withoutPunctuation,
    withoutEmptyConditions,
  ],
}

/** The code of a function without the parts that don't change what it does for its callers. */
export interface Essence {
  language: LanguageId
  tokens: Tokens
  /** 1 for each token that counts, and 0 for the others. */
  left: Uint8Array
}

/**
 * Returns undefined for very long functions. Frameworks may use the types of parameters in Python, so they are only left
 * out with `isAnnotated`.
 */
export function essenceOf(code: string, language: LanguageId, isAnnotated = false): Essence | undefined {
  const tokens = tokensOf(withModernSyntax(code, language), language)
  return tokens.texts.length > MOST_TOKENS ? undefined : essenceIn(tokens, language, isAnnotated)
}

/** Returns the same for simpler code; undefined if it can't be simplified. */
export function simplified({ tokens, language }: Essence, isAnnotated: boolean): Essence | undefined {
  // A log message may be the only other use of a variable.
  const left = new Uint8Array(tokens.texts.length).fill(1)
  withoutLogging(tokens, (start, end = start + 1) => left.fill(0, start, end), left)
  const rest = left.includes(0)
    ? withPairs(tokens.texts.flatMap((text, at) => (left[at] ? [[text, tokens.firsts[at]!] as const] : [])))
    : tokens
  const simpler = simplerCode(rest, language)
  return simpler && essenceIn(simpler, language, isAnnotated)
}

function essenceIn(tokens: Tokens, language: LanguageId, isAnnotated: boolean): Essence {
  const { texts } = tokens
  const left = new Uint8Array(texts.length).fill(1)
  const drop = (start: number, end = start + 1) => left.fill(0, start, end)
  for (const leaveOut of STEPS[language]) leaveOut(tokens, drop, left)
  if (isAnnotated) withoutAnnotations(tokens, drop, left)
  return { language, tokens, left }
}

/** Whether a string could also be written as the name of a key. */
const isStringKey = (text: string): boolean => text[0] === '"' && /^"[A-Za-z_$][\w$]*$/.test(text)

/** Returns the strings, brackets and operators that are the same in functions with the same effect. */
export const signsOf = ({ tokens: { texts }, left }: Essence): string[] =>
  // `{ note }` and `{ note: note }` are the same.
  texts.filter((text, at) => left[at] && text !== ':' && !isWord(text) && !isStringKey(text))

export function effectOf({ language, tokens, left }: Essence): Effect {
  const { texts } = tokens
  const around = enclosing(tokens)
  const found: string[] = []
  const scopes = new Map<string, [start: number, end: number][]>()
  const uses = new Map<string, number[]>()
  for (let at = 0; at < texts.length; at++) {
    if (!left[at]) continue
    const text = texts[at]!
    const isName = isWord(text)
    if (!isName && !isStringKey(text)) {
      found.push(text)
      continue
    }
    let next = at + 1
    while (next < texts.length && !left[next]) next++
    const [before, after] = [at > 0 ? texts[at - 1]! : '', texts[next] ?? '']
    const bracket = around[at]! < 0 ? '' : texts[around[at]!]
    const isListed = bracket === '{' && /^[{,]$/.test(before)
    const isKey = (isListed && after === ':') || (language === 'python' && bracket === '(' && after === '=')
    // `<Order note={note} />`
    const isAttribute = after === '=' && /^["{]/.test(texts[next + 1] ?? '') && !DECLARED_AFTER.test(before)
    // `{'total': 1}` and `{total: 1}` are the same in JavaScript.
    if (!isName) found.push(language === 'typescript' && isKey ? `.${text.slice(1)}` : text)
    else if (
      (left[at - 1] && (before === '.' || before === '?.')) ||
      isKey ||
      (language === 'typescript' && isAttribute)
    )
      found.push(`.${text}`)
    else {
      if (language === 'typescript' && isListed && /^[,}=]$/.test(after)) found.push(`.${text}`, ':')
      found.push(text)
      addTo(uses, text, /^(?:global|nonlocal)$/.test(before) ? -1 : at)
      if (declares(language, tokens, at, around[at]!)) addTo(scopes, text, scopeOf(language, tokens, at, around))
    }
  }
  const isOwn = (name: string, at: number) => scopes.get(name)!.some(([start, end]) => start <= at && at <= end)
  const variables = [...scopes.keys()].filter((name) => uses.get(name)!.every((at) => isOwn(name, at)))
  return { texts: found, variables: new Set(variables), imports: language === 'python' ? importsIn(texts) : [] }
}

function withModernSyntax(code: string, language: LanguageId): string {
  if (language === 'go') return withModernGo(code)
  return language === 'python' ? withModernForms(code) : code
}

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

/** Returns the first and the last position at which a declared variable may be used. */
function scopeOf(
  language: LanguageId,
  { texts, pairs }: Tokens,
  at: number,
  around: readonly number[],
): [start: number, end: number] {
  let open = around[at]!
  // Parameters are also used after their brackets.
  const isHead = texts[pairs[open]! + 1] === '=>' || /^(?:catch|for|await)$/.test(texts[open - 1] ?? '')
  if (texts[open] === '(' && isHead) open = around[open]!
  const end = open < 0 ? texts.length : pairs[open]!
  if (language !== 'python') return [at, end]
  // Callers may pass parameters by name.
  return [open < 0 ? pairs[parametersAt(texts)]! : open, end]
}

// In tokens
const MOST_ASSIGNED = 20
const DECLARED_AFTER = /^(?:const|let|var|for|as)$/

function declares(language: LanguageId, { texts, pairs }: Tokens, at: number, around: number): boolean {
  const [before, after] = [at > 0 ? texts[at - 1]! : '', texts[at + 1] ?? '']
  if (DECLARED_AFTER.test(before)) return true
  if (language === 'python') return before.startsWith(LINE) && /^[=:]$/.test(after) && !BLOCK.test(texts[at]!)
  // `catch (error) {`, `order => order.id`, `(sum, order) => …`
  const isParameter = /^[(,]$/.test(before) && around > 0 && texts[around] === '('
  if (isParameter && (texts[around - 1] === 'catch' || texts[pairs[around]! + 1] === '=>')) return true
  if (after === '=>') return true
  if (language !== 'go') return false
  // `order, err := find(id)`
  let end = at + 1
  while (end < at + MOST_ASSIGNED && texts[end] === ',' && isWord(texts[end + 1])) end += 2
  return texts[end] === ':='
}
