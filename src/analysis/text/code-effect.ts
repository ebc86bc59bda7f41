import type { LanguageId } from '../../../common/records/profile.ts'
import { LINE, type Tokens, tokensOf } from './code-tokens.ts'
import { type Step, WORD, withoutEmptyConditions, withoutLogging, withoutPunctuation } from './idle-code.ts'
import { withoutCounting, withoutEmptyInterfaces } from './idle-go.ts'
import { withoutAnnotations, withoutIdleLines, withoutParentheses, withoutVariableTypes } from './idle-python.ts'
import { withoutArrowParentheses, withoutModifiers, withoutTypes } from './idle-script.ts'

export interface Effect {
  /** The remaining tokens. Names of members, keys and arguments start with a dot, unlike those of variables. */
  texts: readonly string[]
  /** The variables that the function declares. */
  variables: ReadonlySet<string>
}

// Larger functions are rarely refactored without an effect.
const MOST_TOKENS = 20_000

const STEPS: Readonly<Record<LanguageId, readonly Step[]>> = {
  typescript: [
    withoutModifiers,
    withoutTypes,
    withoutArrowParentheses,
    withoutLogging,
    withoutPunctuation,
    withoutEmptyConditions,
  ],
  python: [withoutLogging, withoutIdleLines, withoutParentheses, withoutVariableTypes, withoutPunctuation],
  go: [withoutEmptyInterfaces, withoutCounting, withoutLogging, withoutPunctuation, withoutEmptyConditions],
}

/**
 * Leaves out the parts of a function that don't change what it does for its callers. Frameworks may use the types of
 * parameters in Python, so they only count as such a part with `isAnnotated`.
 */
export function effectOf(code: string, language: LanguageId, isAnnotated = false): Effect {
  const tokens = tokensOf(language === 'python' ? withModernTypes(code) : code, language)
  const { texts } = tokens
  if (texts.length > MOST_TOKENS) return { texts: [code], variables: new Set() }
  const left = new Uint8Array(texts.length).fill(1)
  const drop = (start: number, end = start + 1) => left.fill(0, start, end)
  for (const leaveOut of STEPS[language]) leaveOut(tokens, drop, left)
  if (isAnnotated) withoutAnnotations(tokens, drop, left)

  const around = enclosing(tokens)
  const isIn = (at: number, bracket: string) => around[at]! >= 0 && texts[around[at]!] === bracket
  const found: string[] = []
  const variables = new Set<string>()
  for (const [at, text] of texts.entries()) {
    if (!left[at]) continue
    let next = at + 1
    while (next < texts.length && !left[next]) next++
    const [before, after] = [texts[at - 1] ?? '', texts[next] ?? '']
    const isListed = isIn(at, '{') && /^[{,]$/.test(before)
    const isKey = (isListed && after === ':') || (language === 'python' && isIn(at, '(') && after === '=')
    // `<Order note={note} />`
    const isAttribute = after === '=' && /^["{]/.test(texts[next + 1] ?? '') && !DECLARED_AFTER.test(before)
    if (!WORD.test(text)) found.push(text)
    else if (/^\??\.$/.test(before) || isKey || (language === 'typescript' && isAttribute)) found.push(`.${text}`)
    else {
      if (language === 'typescript' && isListed && /^[,}=]$/.test(after)) found.push(`.${text}`, ':')
      found.push(text)
      if (declares(language, tokens, at, around[at]!)) variables.add(text)
    }
  }
  return { texts: found, variables }
}

const OPTIONAL = /\b(?:typing\.)?Optional\[((?:[^[\]]|\[[^[\]]{0,99}\]){0,300})\]/g
const COLLECTION = /\b(?:typing\.)?(Dict|FrozenSet|List|Set|Tuple|Type)(?=\[)/g

/** Writes `Optional[List[str]]` as `list[str] | None`. */
const withModernTypes = (code: string): string =>
  code.replace(OPTIONAL, '$1 | None').replace(COLLECTION, (_, name: string) => name.toLowerCase())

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

// In tokens
const MOST_ASSIGNED = 20
const DECLARED_AFTER = /^(?:const|let|var|for|as)$/

function declares(language: LanguageId, { texts, pairs }: Tokens, at: number, around: number): boolean {
  const [before, after] = [texts[at - 1] ?? '', texts[at + 1] ?? '']
  if (DECLARED_AFTER.test(before)) return true
  if (language === 'python') return before.startsWith(LINE) && /^[=:]$/.test(after)
  // `catch (error) {`, `order => order.id`, `(sum, order) => …`
  const isParameter = /^[(,]$/.test(before) && texts[around] === '('
  if (isParameter && (texts[around - 1] === 'catch' || texts[pairs[around]! + 1] === '=>')) return true
  if (after === '=>') return true
  if (language !== 'go') return false
  // `order, err := find(id)`
  let end = at + 1
  while (end < at + MOST_ASSIGNED && texts[end] === ',' && WORD.test(texts[end + 1] ?? '')) end += 2
  return texts[end] === ':='
}
