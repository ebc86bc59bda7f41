import { keeping, oncePer } from '../../../common/once.ts'
import type { LanguageId } from '../../../common/records/profile.ts'
import { memberName } from '../../packs/shared/member-name.ts'
import { codeOfBody } from '../calls/refactored.ts'
import type { Body } from '../text/bodies.ts'
import { type Effect, effectOf, essenceOf } from '../text/code-effect.ts'
import { tokensOf } from '../text/code-tokens.ts'
import { parametersAt } from '../text/idle-code.ts'
import { isAssigned, isFixed, withValues } from '../text/known-values.ts'
import { areSame } from '../text/same-effect.ts'
import { closing, itemsIn, type Parameter, parametersOf, removeItem } from '../text/token-ranges.ts'
import type { CallArguments } from './call-arguments.ts'

/** The names of a file that the change affects, with the code of their functions. */
export interface AffectedNames {
  names: ReadonlySet<string | undefined>
  /** By name: the code before and after the change. Without functions that share a name. */
  functions: ReadonlyMap<string, readonly [was: string, is: string]>
}

interface Side {
  lines: readonly string[]
  bodies: readonly Body[]
}

export function affectedNames(names: ReadonlySet<string | undefined>, old: Side, now: Side): AffectedNames {
  const [before, after] = [old, now].map(({ lines, bodies }) => {
    const found = new Map<string, string | undefined>()
    for (const body of bodies) {
      const name = memberName(body.name)
      if (names.has(name)) found.set(name, found.has(name) ? undefined : codeOfBody(lines, body))
    }
    return found
  }) as [Map<string, string | undefined>, Map<string, string | undefined>]
  const functions = Array.from(after, ([name, is]) => [name, [before.get(name), is]] as const)
  return { names, functions: new Map(functions.flatMap(([name, [was, is]]) => (was && is ? [[name, [was, is]]] : []))) }
}

/** The arguments of a call. Tokens are undefined if the value isn't fixed. */
interface Passed {
  order: readonly (string | undefined)[]
  /** The keys of object literals, by position. */
  keys: CallArguments['order']
  named: ReadonlyMap<string, string | undefined>
  isAll: boolean
}

// In functions that call each other
const MOST_LEVELS = 4
const HAS_DECORATOR = /^\s*@(?!(?:abstractmethod|classmethod|override|staticmethod)\b)/
// Code that reads its arguments in another way
const READS_ARGUMENTS = /^(?:arguments|eval|locals|vars)$/

/** Whether a call may reach code that the change edits. Its constants may exclude the conditions around that code. */
export function reachesEdit(affected: AffectedNames, name: string, call: CallArguments, language: LanguageId): boolean {
  const all = [...call.texts, ...call.values.values()]
  const fixed = (text = '') => {
    const { texts } = tokensOf(text, language)
    // In Python, a token for the new line comes first.
    const [value = ''] = texts.slice(language === 'python' ? 1 : 0)
    if (texts.length !== (language === 'python' ? 2 : 1) || !isFixed(value)) return undefined
    // The functions can't distinguish other strings, so that calls with different messages share an answer.
    return /^"[^'"]+$/.test(value) && !codeOf(affected).includes(value.slice(1))
      ? `"${OTHER}${all.indexOf(text)}`
      : value
  }
  const passed = {
    order: call.texts.map(fixed),
    // Other functions may pass further properties to a component.
    keys: /^[A-Z]/.test(name) ? [] : call.order,
    named: new Map(Array.from(call.values, ([key, text]) => [key, fixed(text)])),
    isAll: call.isAll,
  }
  const known = answers(affected)
  const key = JSON.stringify([language, name, passed, [...passed.named]])
  const answer = known.get(key) ?? mayReach(affected, name, passed, language, MOST_LEVELS)
  known.set(key, answer)
  return answer
}

const OTHER = '\uE000'
const codeOf = oncePer(({ functions }: AffectedNames) => [...functions.values()].flat().join('\n'))

// Most calls pass the same constants.
const answers = oncePer((_: AffectedNames) => new Map<string, boolean>())

const effectsOf = oncePer(({ functions }: AffectedNames) =>
  keeping((key): readonly [Effect, Effect] | undefined => {
    const [language, name = ''] = key.split(' ') as [LanguageId, string]
    const versions = functions.get(name)
    if (!versions || (language === 'python' && versions.some((code) => HAS_DECORATOR.test(code)))) return undefined
    const read = (code: string) => {
      // Otherwise, a context would be left out, and the other parameters would move.
      const essence = essenceOf(language === 'go' ? code.replace(/\bctx\b/g, 'ctx_') : code, language, true)
      const effect = essence && effectOf(essence)
      return effect?.texts.some((text) => READS_ARGUMENTS.test(text)) ? undefined : effect
    }
    const before = read(versions[0])
    const after = versions[0] === versions[1] ? before : read(versions[1])
    return before && after && [before, after]
  }),
)

function mayReach(
  affected: AffectedNames,
  name: string,
  passed: Passed,
  language: LanguageId,
  levels: number,
): boolean {
  const effects = levels > 0 ? effectsOf(affected)(`${language} ${name}`) : undefined
  if (!effects) return true
  const before = forCall(effects[0], passed, language)
  const after = effects[0] === effects[1] ? before : forCall(effects[1], passed, language)
  if (!before || !after || (before !== after && !areSame(before, after, () => false))) return true
  const { texts } = after
  const open = openOf(texts, language)
  const start = closing(texts, open)
  const own = new Set([...after.variables, ...(parametersOf(texts, open) ?? []).map((each) => each.name)])
  return texts.some((text, at) => {
    const called = text.replace(/^\./, '')
    if (at <= start || !affected.names.has(called)) return false
    const isMember = text[0] === '.'
    if (isMember ? texts[at - 1] !== '.' || !isOwn(texts, at - 2, language) : own.has(text)) return false
    return texts[at + 1] !== '(' || mayReach(affected, called, passedAt(texts, at + 1, language), language, levels - 1)
  })
}

/** Whether a token is the object of the method itself. */
const isOwn = (texts: readonly string[], at: number, language: LanguageId): boolean =>
  /^(?:this|self|cls)$/.test(texts[at]!) || (language === 'go' && texts[1] === '(' && texts[2] === texts[at])

function passedAt(texts: readonly string[], open: number, language: LanguageId): Passed {
  const items = itemsIn(texts, open)
  const isMore = ([start, end]: readonly [number, number]) =>
    /^(?:\.{3}|\*)$/.test(texts[start]!) || texts[end - 1] === '...'
  const isNamed = ([start]: readonly [number, number]) => language === 'python' && texts[start + 1] === '='
  const fixedAt = (start: number, end: number) =>
    end === start + 1 && isFixed(texts[start]) ? texts[start] : undefined
  const order = items.filter((item) => !isMore(item) && !isNamed(item)).map((item) => fixedAt(...item))
  return {
    order,
    keys: order.map(() => undefined),
    named: new Map(
      items.filter(isNamed).map(([start, end]) => [texts[start]!.replace(/^\./, ''), fixedAt(start + 2, end)]),
    ),
    isAll: !items.some(isMore),
  }
}

/** Returns the position of the parameter list, which follows the receiver of a Go method. */
const openOf = (texts: readonly string[], language: LanguageId): number =>
  language === 'go' && texts[1] === '(' ? texts.indexOf('(', closing(texts, 1)) : parametersAt(texts)

/** Returns the code that runs for a call; undefined if the call passes no fixed values. */
function forCall(effect: Effect, passed: Passed, language: LanguageId): Effect | undefined {
  const texts = [...effect.texts]
  const open = openOf(texts, language)
  const parameters = parametersOf(texts, open)
  const body = closing(texts, open) + 1
  // Frameworks pass parameters with a decorator themselves. In Python, a slash takes a position of its own.
  if (!parameters || texts.slice(open, body).some((text) => /^[@/]$/.test(text))) return undefined
  const values = new Map<string, string>()
  for (const parameter of parameters.toReversed()) {
    const value = argumentFor(parameter, passed, language)
    if (value === undefined || isAssigned(texts, parameter.name, body)) continue
    values.set(parameter.name, value)
  }
  if (values.size === 0) return undefined
  const known = withValues(texts, body, values)
  for (const { name, start, end } of parameters.toReversed()) if (values.has(name)) removeItem(known, start, end)
  return { ...effect, texts: known }
}

/** Returns the fixed value that a call passes for a parameter, or its default value; undefined if it isn't fixed. */
function argumentFor(
  { name, at, isField, value }: Parameter,
  passed: Passed,
  language: LanguageId,
): string | undefined {
  const { order, keys, named, isAll } = passed
  const normal = () => {
    if (value.length > 0) return value.length === 1 && isFixed(value[0]) ? value[0] : undefined
    return language === 'typescript' ? 'undefined' : undefined
  }
  if (isField) return keys[at] && !keys[at].includes(name) ? normal() : undefined
  if (named.has(name)) return named.get(name)
  // More arguments may come before a constant: `pay(...totals, null)`
  if (!isAll) return undefined
  return at < order.length && order[at] !== 'undefined' ? order[at] : normal()
}
