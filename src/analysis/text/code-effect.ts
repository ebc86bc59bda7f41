import { addTo } from '../../../common/group-by.ts'
import type { LanguageId } from '../../../common/records/profile.ts'
import { LINE, type Tokens, tokensOf } from './code-tokens.ts'
import {
  parametersAt,
  type Step,
  WORD,
  withoutEmptyConditions,
  withoutLogging,
  withoutPunctuation,
} from './idle-code.ts'
import { withoutCounting } from './idle-go.ts'
import {
  BLOCK,
  importsIn,
  withoutAnnotations,
  withoutIdleLines,
  withoutParentheses,
  withoutVariableTypes,
} from './idle-python.ts'
import { withoutArrowParentheses, withoutModifiers, withoutTypes } from './idle-script.ts'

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
    withoutArrowParentheses,
    withoutLogging,
    withoutPunctuation,
    withoutEmptyConditions,
  ],
  python: [withoutLogging, withoutIdleLines, withoutParentheses, withoutVariableTypes, withoutPunctuation],
  go: [withoutCounting, withoutLogging, withoutPunctuation, withoutEmptyConditions],
}

/**
 * Leaves out the parts of a function that don't change what it does for its callers. Frameworks may use the types of
 * parameters in Python, so they only count as such a part with `isAnnotated`.
 */
export function effectOf(code: string, language: LanguageId, isAnnotated = false): Effect {
  const tokens = tokensOf(withModernTypes(code, language), language)
  const { texts } = tokens
  if (texts.length > MOST_TOKENS) return { texts: [code], variables: new Set(), imports: [] }
  const left = new Uint8Array(texts.length).fill(1)
  const drop = (start: number, end = start + 1) => left.fill(0, start, end)
  for (const leaveOut of STEPS[language]) leaveOut(tokens, drop, left)
  if (isAnnotated) withoutAnnotations(tokens, drop, left)

  const around = enclosing(tokens)
  const isIn = (at: number, bracket: string) => around[at]! >= 0 && texts[around[at]!] === bracket
  const found: string[] = []
  const scopes = new Map<string, [start: number, end: number][]>()
  const uses = new Map<string, number[]>()
  for (const [at, text] of texts.entries()) {
    if (!left[at]) continue
    let next = at + 1
    while (next < texts.length && !left[next]) next++
    const [before, after] = [texts[at - 1] ?? '', texts[next] ?? '']
    const isListed = isIn(at, '{') && /^[{,]$/.test(before)
    const isKey = (isListed && after === ':') || (language === 'python' && isIn(at, '(') && after === '=')
    // `<Order note={note} />`
    const isAttribute = after === '=' && /^["{]/.test(texts[next + 1] ?? '') && !DECLARED_AFTER.test(before)
    // `{'total': 1}` and `{total: 1}` are the same in JavaScript.
    if (language === 'typescript' && isKey && /^"[A-Za-z_$][\w$]*$/.test(text)) found.push(`.${text.slice(1)}`)
    else if (!WORD.test(text)) found.push(text)
    else if (/^\??\.$/.test(before) || isKey || (language === 'typescript' && isAttribute)) found.push(`.${text}`)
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

const OPTIONAL = /\b(?:typing\.)?Optional\[((?:[^[\]]|\[[^[\]]{0,99}\]){0,300})\]/g
const COLLECTION = /\b(?:typing\.)?(Dict|FrozenSet|List|Set|Tuple|Type)(?=\[)/g

/** Writes `Optional[List[str]]` as `list[str] | None`, and `interface{}` as `any`. */
function withModernTypes(code: string, language: LanguageId): string {
  if (language === 'go') return code.replace(/\binterface ?\{\}/g, 'any')
  if (language !== 'python') return code
  return code.replace(OPTIONAL, '$1 | None').replace(COLLECTION, (_, name: string) => name.toLowerCase())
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
  const [before, after] = [texts[at - 1] ?? '', texts[at + 1] ?? '']
  if (DECLARED_AFTER.test(before)) return true
  if (language === 'python') return before.startsWith(LINE) && /^[=:]$/.test(after) && !BLOCK.test(texts[at]!)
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
