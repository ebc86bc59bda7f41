import type { LanguageId } from '../../../common/records/profile.ts'
import { type Effect, type Essence, effectOf, essenceOf, signsOf, simplified } from './code-effect.ts'
import { isWord } from './code-tokens.ts'

export type IsRenamed = (old: string, name: string) => boolean

/**
 * Whether two versions of a function do the same: they only differ in comments, types, formatting, log messages, names
 * of variables, renamed declarations, and needless variables and `else`.
 */
export function haveSameEffect(was: string, is: string, language: LanguageId, isRenamed: IsRenamed): boolean {
  // The change only adds types to the parameters, or edits those of a method, which no framework reads.
  const isAnnotated =
    language === 'python' && (HAS_TYPES.test(was) !== HAS_TYPES.test(is) || (IS_METHOD.test(was) && IS_METHOD.test(is)))
  const [before, after] = [essenceOf(was, language, isAnnotated), essenceOf(is, language, isAnnotated)]
  if (!before || !after) return was === is
  if (isSameEssence(before, after, isRenamed)) return true
  if (lastingSigns(before) !== lastingSigns(after)) return false
  const [simpler, other] = [simplified(before, isAnnotated), simplified(after, isAnnotated)]
  return !!(simpler ?? other) && isSameEssence(simpler ?? before, other ?? after, isRenamed)
}

const LASTING = /^(?:["[<>+*]|[=!]=)/

/** Returns the strings and signs that simpler code also has. Its values may be in another order. */
const lastingSigns = (essence: Essence): string =>
  signsOf(essence)
    .filter((sign) => LASTING.test(sign))
    .sort()
    .join('\n')

function isSameEssence(before: Essence, after: Essence, isRenamed: IsRenamed): boolean {
  // Most functions already differ in these, which are found much faster.
  const [signs, others] = [signsOf(before), signsOf(after)]
  if (signs.length !== others.length || signs.some((sign, at) => sign !== others[at])) return false
  return areSame(effectOf(before), effectOf(after), isRenamed)
}

// These decorators of routes, commands and schemas use the types: `@router.get("/")`
const READS_TYPES =
  '(?:api_route|call(?:back)?|command|delete|field|flow|get|head|inject|mutation|options|patch|post|put|query|register|resource|route|subscription|tool|validate\\w*|websocket)'
const FUNCTION = String.raw`^\s*(?:@(?!(?:\w+\.)*${READS_TYPES}\b(?!\.))[^\n]*\n\s*)*(?:async\s+)?def\s+`
const HAS_TYPES = new RegExp(String.raw`${FUNCTION}\w+\([^():]*:`)
// Containers read the types of constructors.
const IS_METHOD = new RegExp(String.raw`${FUNCTION}(?!__)\w+\(\s*(?:self|cls)\b`)

export function areSame(before: Effect, after: Effect, isRenamed: IsRenamed): boolean {
  if (before.texts.length !== after.texts.length) return false
  // Imports may move into a function or out of it, but not change.
  const [fewer, more] = [before.imports, after.imports].sort((a, b) => a.length - b.length) as [string[], string[]]
  if (!fewer.every((each) => more.includes(each))) return false
  const names = new Map<string, string>()
  const oldNames = new Map<string, string>()
  return before.texts.every((old, at) => {
    const name = after.texts[at]!
    if (!isWord(old) || !isWord(name))
      return old === name || (old[0] === '.' && name[0] === '.' && isRenamed(old.slice(1), name.slice(1)))
    if ((names.get(old) ?? name) !== name || (oldNames.get(name) ?? old) !== old) return false
    names.set(old, name)
    oldNames.set(name, old)
    return old === name || (before.variables.has(old) && after.variables.has(name)) || isRenamed(old, name)
  })
}
