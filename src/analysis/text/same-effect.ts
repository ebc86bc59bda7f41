import type { LanguageId } from '../../../common/records/profile.ts'
import { type Effect, effectOf } from './code-effect.ts'
import { WORD } from './idle-code.ts'

export type IsRenamed = (old: string, name: string) => boolean

/**
 * Whether two versions of a function do the same: they only differ in comments, types, formatting, log messages, names
 * of variables and renamed declarations.
 */
export function haveSameEffect(was: string, is: string, language: LanguageId, isRenamed: IsRenamed): boolean {
  // The change only adds types to the parameters.
  const isAnnotated = language === 'python' && HAS_TYPES.test(was) !== HAS_TYPES.test(is)
  return areSame(effectOf(was, language, isAnnotated), effectOf(is, language, isAnnotated), isRenamed)
}

// Other decorators, like those of routes, may use the types.
const HAS_TYPES = /^\s*(?:@(?:abstractmethod|classmethod|property|staticmethod)\s+)*(?:async\s+)?def\s+\w+\([^():]*:/

export function areSame(before: Effect, after: Effect, isRenamed: IsRenamed): boolean {
  if (before.texts.length !== after.texts.length) return false
  // Imports may move into a function or out of it, but not change.
  const [fewer, more] = [before.imports, after.imports].sort((a, b) => a.length - b.length) as [string[], string[]]
  if (!fewer.every((each) => more.includes(each))) return false
  const names = new Map<string, string>()
  const oldNames = new Map<string, string>()
  return before.texts.every((old, at) => {
    const name = after.texts[at]!
    if (!WORD.test(old) || !WORD.test(name))
      return old === name || (old[0] === '.' && name[0] === '.' && isRenamed(old.slice(1), name.slice(1)))
    if ((names.get(old) ?? name) !== name || (oldNames.get(name) ?? old) !== old) return false
    names.set(old, name)
    oldNames.set(name, old)
    return old === name || (before.variables.has(old) && after.variables.has(name)) || isRenamed(old, name)
  })
}
