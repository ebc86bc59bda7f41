import type { LanguageId } from '../../../common/records/profile.ts'
import { effectOf, essenceOf } from './code-effect.ts'
import { hasEffect, parametersAt } from './idle-code.ts'
import { areSame, type IsRenamed } from './same-effect.ts'
import {
  bracketAround,
  closing,
  conditionAround,
  endOfBlock,
  itemsIn,
  OPENS,
  type Option,
  outdent,
  parametersOf,
  removeItem,
} from './token-ranges.ts'

// `{key: value for key, value in params.items() if value is not None}`
const WITHOUT_NONE = /\bfor\s+\w+,\s*(\w+)\s+in\s+[\w.]+\.items\(\)\s+if\s+\1(?:\s+is\s+not\s+None)?\s*[)\]}]/g

/** Returns the Python functions in a text that ignore the entries of a dictionary that are None. */
export const ignoringNone = (text: string): string[] =>
  Array.from(
    text.matchAll(WITHOUT_NONE),
    ({ index }) =>
      text
        .slice(0, index)
        .match(/(?<=\bdef )\w+/g)
        ?.at(-1) ?? '',
  )

// `const Order = React.forwardRef<…>((props, ref) => …)`
const WRAPPED = /^([^(]*=\s*)(?:React\.)?(?:forwardRef|memo)\b[^(]*\(\s*(?=\()/

/**
 * Returns the new parameters of a function that only affect the callers that pass them; undefined if the function
 * changed for others, too. `ignoring` are the functions that ignore entries with None.
 */
export function newOptions(
  was: string,
  is: string,
  language: LanguageId,
  isRenamed: IsRenamed,
  ignoring: readonly string[] = [],
): readonly Option[] | undefined {
  if (language === 'go') return undefined
  const [earlier, later] = [was, is].map((code) => essenceOf(code.replace(WRAPPED, '$1'), language))
  if (!earlier || !later) return undefined
  const [before, after] = [effectOf(earlier), effectOf(later)]
  const [old, now] = [parametersOf(before.texts), parametersOf(after.texts)]
  const added = now?.filter(({ name }) => !old?.some((each) => each.name === name)) ?? []
  if (!old || added.length === 0) return undefined
  // Without a default value, all callers have to pass it, and a framework does.
  if (language === 'python' && added.some(({ value }) => value.length === 0)) return undefined
  const rest = [...after.texts]
  // Later parameters first, so that the positions of the others remain valid.
  for (const { start, end } of added.toReversed()) removeItem(rest, start, end)
  const listIn = (texts: readonly string[]) => itemsIn(texts, parametersAt(texts))
  // A new object with options, or the star before options that are passed by name
  const isEmpty = ([start]: readonly [number, number]) =>
    rest[start] === '*' || (rest[start] === '{' && rest[start + 1] === '}')
  const further = listIn(rest).slice(listIn(before.texts).length)
  for (const item of further.filter(isEmpty).toReversed()) removeItem(rest, ...item)
  let texts: readonly string[] | undefined = rest
  for (const { name, value } of added) texts &&= withoutOption(texts, name, value, ignoring)
  return texts && areSame(before, { ...after, texts }, isRenamed)
    ? added.map(({ name, at, isField }) => ({ name, at, isField }))
    : undefined
}

const LITERAL = /^(?:"|[\d_]+$|(?:true|false|True|False)$)/
const NOTHING = /^(?:undefined|null|None|false|False|0|")$/
const MISSING = /^(?:undefined|null|None)$/
const OR = /^(?:\|\||\?\?|or)$/

/** Returns the code for callers that leave out an option; undefined if its role is unclear. */
function withoutOption(
  all: readonly string[],
  name: string,
  value: readonly string[],
  ignoring: readonly string[],
): string[] | undefined {
  const [fixed = 'undefined'] = value
  if (value.length > 1 && value.join('') !== '[]') return undefined
  const texts = [...all]
  for (let at = texts.indexOf(name); at !== -1; at = texts.indexOf(name)) {
    const [start, end] = conditionAround(texts, at)
    // `isOpen && !note`
    if (
      NOTHING.test(fixed) &&
      texts[at - 1] === '!' &&
      AND.test(texts[at - 2] ?? '') &&
      !CONTINUES.test(texts[at + 1]!)
    ) {
      texts.splice(at - 2, 3)
      continue
    }
    const isTrue = /^(?:true|True)$/.test(fixed) && end === start + 1
    if (isTrue && /^(?:!|not)$/.test(texts[start - 1] ?? '')) {
      if (!removeCondition(texts, start - 1, end, fixed)) return undefined
    } else if (fixed === 'None' && isIgnored(texts, start, end, ignoring)) removeItem(texts, start - 2, end)
    else if (isTrue && runAlways(texts, start, end)) {
      // Its block is left.
    } else if (isFalse(texts, start, end, at, fixed)) {
      if (!removeCondition(texts, start, end, fixed)) return undefined
    } else if (LITERAL.test(fixed) && !NOTHING.test(fixed)) texts[at] = fixed
    else return undefined
  }
  return texts
}

/** Whether a value is an entry of a dictionary for a function that ignores None: `self._get({"note": note})`. */
function isIgnored(texts: readonly string[], start: number, end: number, ignoring: readonly string[]): boolean {
  const open = bracketAround(texts, start)
  if (ignoring.length === 0 || end > start + 1 || texts[open] !== '{' || texts[start - 1] !== ':') return false
  const called = texts[bracketAround(texts, open) - 1] ?? ''
  return texts[start - 2]!.startsWith('"') && ignoring.includes(called.replace(/^\./, ''))
}

const AND = /^(?:&&|and)$/
const CONTINUES = /^(?:\?\.|[.([]|[!=]==?)/
// Conditions that are false for an empty list
const EMPTY = /^\. \.(?:(?:includes|some) \([^()]*\)|length(?: > 0)?)$/

/** Whether a condition like `isOpen && note` is false if the option at `at` has its default value. */
function isFalse(texts: readonly string[], start: number, end: number, at: number, fixed: string): boolean {
  if (at > start && !AND.test(texts[at - 1]!)) return false
  if (/^(?:!|not)$/.test(texts[start - 1] ?? '') || hasEffect(texts, start, at)) return false
  let last = at + 1
  while (last < end && !AND.test(texts[last]!)) last++
  const rest = texts.slice(at + 1, last)
  const [sign = '', other = ''] = rest
  if (rest.length === 0) return NOTHING.test(fixed)
  // `kind === 'open'`, `note !== undefined`
  if (rest.length === 2 && /^===?$/.test(sign))
    return LITERAL.test(other) && other !== fixed && !(NOTHING.test(other) && NOTHING.test(fixed))
  if (rest.length === 2 && /^!==?$/.test(sign))
    return MISSING.test(other) && (sign === '!==' ? other === fixed : MISSING.test(fixed))
  const form = rest.join(' ')
  if (form === 'is not None') return fixed === 'None'
  return fixed === '[' ? EMPTY.test(form) : MISSING.test(fixed) && /^\?\. [\w$.?() ]*$/.test(form)
}

/** Removes a condition that is false, with the code that depends on it. Returns whether it could. */
function removeCondition(texts: string[], start: number, end: number, fixed: string): boolean {
  const [before = '', after = ''] = [texts[start - 1], texts[end]]
  const remove = (from: number, to: number) => texts.splice(from, to - from).length > 0
  const isKey = (at: number) => /^\.[\w$]/.test(texts[at] ?? '')
  // An empty value in an array or a call would fail.
  const canSpread = (at: number) => fixed === '[' || texts[bracketAround(texts, at)] === '{'
  // Passing undefined is like passing nothing, but other values aren't, and it replaces a value of `...order`.
  const isUnset = (from: number) => fixed === 'undefined' && !texts.slice(from, start).includes('...')
  if (after === '?') {
    if (OR.test(before)) return false
    let [colon, open] = [end + 1, 1]
    for (; colon < texts.length; colon++) {
      if (OPENS.test(texts[colon]!)) colon = closing(texts, colon)
      else if (texts[colon] === '?') open++
      else if (texts[colon] === ':' && --open === 0) break
    }
    return remove(start, colon + 1)
  }
  if (OR.test(after)) return (after !== '??' || MISSING.test(fixed)) && remove(start, end + 1)
  if (/^(?:if|elif)$/.test(before) && after === ':') return removeBlock(texts, start - 2, end)
  if (before === 'if' && after === 'else') return remove(conditionAround(texts, start - 2)[0], end + 1)
  if (before === '(' && after === ')') {
    if (texts[start - 2] === '...') return canSpread(start - 2) && removeItem(texts, start - 2, end + 1)
    const close = closing(texts, end + 1)
    const first = texts[start - 3] === 'else' ? start - 3 : start - 2
    return (
      texts[start - 2] === 'if' && texts[end + 1] === '{' && texts[close + 1] !== 'else' && remove(first, close + 1)
    )
  }
  const isLast = /^[,)}]$/.test(after)
  if (isLast && before === '...') return canSpread(start - 1) && removeItem(texts, start - 1, end)
  // Like in an object, `{note}` stands for `{note: note}` here.
  const open = before === ':' && after === '}' ? start - 3 : start - 1
  const isAttribute = texts[open - 1] === '='
  if (texts[open] === '{' && after === '}' && (before === '{' || /^[=>]$/.test(texts[open - 1]!))) {
    // `{note && <Note />}`
    if (!isAttribute) return fixed !== '0' && remove(open, end + 1)
    // `<Order note={note} />`
    let first = open - 2
    while (texts[first - 1] === '-') first -= 2
    return isUnset(texts.lastIndexOf('<', first)) && remove(first, end + 1)
  }
  if (isLast && (before === ':' || before === '=') && isKey(start - 2))
    return isUnset(bracketAround(texts, start)) && removeItem(texts, start - 2, end)
  return before === ',' && after === ')' && isUnset(start) && remove(start - 1, end)
}

/** Removes a condition that is true, but not its block. Returns whether it could. */
function runAlways(texts: string[], start: number, end: number): boolean {
  if (texts[start - 1] === 'if' && texts[end] === ':') {
    const next = endOfBlock(texts, start - 2, end)
    if (/^(?:else|elif)$/.test(texts[next + 1] ?? '')) return false
    outdent(texts, end + 1, next)
    return texts.splice(start - 2, end + 1 - (start - 2)).length > 0
  }
  const open = end + 1
  if (texts[start - 2] !== 'if' || texts[start - 3] === 'else' || texts[open] !== '{') return false
  const close = closing(texts, open)
  if (texts[close + 1] === 'else') return false
  texts.splice(close, 1)
  return texts.splice(start - 2, open + 1 - (start - 2)).length > 0
}

/** Removes a block of Python code that starts at the line before `condition`. */
function removeBlock(texts: string[], line: number, end: number): boolean {
  const next = endOfBlock(texts, line, end)
  return !/^(?:else|elif)$/.test(texts[next + 1] ?? '') && texts.splice(line, next - line).length > 0
}
