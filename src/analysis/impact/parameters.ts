import type { LanguageId } from '../../../common/records/profile.ts'
import { quoted } from '../../packs/contract.ts'
import { READERS } from '../../packs/registry.ts'
import { codeOf, partsBetween } from '../../packs/shared/code.ts'
import type { CallArguments } from './call-arguments.ts'

/** A parameter list including its parentheses, with the text of its file. */
export interface ParameterList {
  list: string
  text: string
  /** Whether the function is a component. Its parameters are properties, which an element may leave out. */
  isComponent?: boolean
}

/** A difference that breaks callers, either "with" an argument that is no longer accepted or "without" a new one. */
export interface Incompatibility {
  who: 'with' | 'without'
  /** The position of the parameter, if it has one. */
  at?: number
  /** The name by which callers may pass it. */
  name?: string
  /** A field of the object at this position. */
  field?: string
}

interface Parameter {
  name: string
  /** Empty if the list doesn't specify it. */
  type: string
  mayBeLeftOut: boolean
  /** Whether callers that leave it out aren't affected: `note?: string`, `note=None`, `check=True`. */
  isOption: boolean
  /** Whether it takes all remaining arguments. */
  isRest: boolean
  fields?: Fields
}

/** The fields that a function takes from an object. `needed` contains true for required ones. */
interface Fields {
  needed: ReadonlyMap<string, boolean>
  /** Whether the object has no other fields. */
  isWhole: boolean
}

/**
 * Returns what is no longer compatible with a function's callers. A new parameter counts even if its default is computed:
 * existing callers don't pass it, so they should be checked. Options and fixed values are harmless.
 */
export function incompatibilities(
  before: ParameterList,
  after: ParameterList,
  language: LanguageId,
): Incompatibility[] {
  const [old, now] = [parametersIn(before, language), parametersIn(after, language)]
  const takesMore = now.order.at(-1)?.isRest
  const found = old.order.flatMap((was, at): Incompatibility[] => {
    const is = now.order[at]
    if (was.isRest || (takesMore && at >= now.order.length - 1)) return []
    const hasMoved = is?.name !== was.name && now.order.some(({ name }) => name === was.name)
    const isNeeded = !!is && was.mayBeLeftOut && !is.mayBeLeftOut
    const missing: Incompatibility[] = isNeeded ? [{ who: 'without', at, name: is.name }] : []
    if (!is || hasMoved || isOther(was, is)) return [{ who: 'with', at }, ...missing]
    if (isNeeded) return missing
    return fieldMisfits(was.fields, is.fields).map((misfit) => ({ ...misfit, at }))
  })
  const isNew = ({ name, isOption }: Parameter) =>
    !isOption && ![...old.order, ...old.named].some((was) => was.name === name)
  for (const [at, is] of now.order.entries())
    if (at >= old.order.length && isNew(is)) found.push({ who: 'without', at, name: is.name })
  if (READERS[language].passing !== 'names') return found
  const [oldNames, nowNames] = [old, now].map(({ order, named }) => [...order, ...named].map(({ name }) => name))
  const takesAny = now.named.some(({ isRest }) => isRest)
  for (const name of takesAny ? [] : oldNames!) if (!nowNames!.includes(name)) found.push({ who: 'with', name })
  for (const is of now.named.filter(isNew)) found.push({ who: 'without', name: is.name })
  return found
}

function fieldMisfits(old: Fields | undefined, now: Fields | undefined): Incompatibility[] {
  if (!old || !now) return []
  const gone = [...old.needed.keys()].filter((field) => now.isWhole && !now.needed.has(field))
  const missing = [...now.needed].filter(([field, isNeeded]) => isNeeded && !old.needed.get(field))
  return [
    ...gone.map((field): Incompatibility => ({ who: 'with', field })),
    ...missing.map(([field]): Incompatibility => ({ who: 'without', field })),
  ]
}

/** Whether this difference breaks a call. Arguments that are unknown are assumed to be compatible. */
export function isIncompatible(
  { who, at = Number.POSITIVE_INFINITY, name = '', field }: Incompatibility,
  call: CallArguments,
): boolean {
  const { order, named, isAll } = call
  if (field === undefined) {
    const isHanded = at < order.length || named.includes(name)
    return who === 'with' ? isHanded : !isHanded && isAll
  }
  const fields = order[at]
  return !!fields && fields.includes(field) === (who === 'with')
}

// Types that can't be mistaken for each other, with their names in all languages.
const KINDS: readonly (readonly [RegExp, string])[] = [
  [/^(?:string|str|['"`].*)$/, 'text'],
  [/^(?:number|bigint|u?int\d*|float\d*|\d+)$/, 'number'],
  [/^(?:bool|boolean|true|false)$/i, 'truth'],
  [/\[\]$|^\[\]|^(?:Readonly)?Array<|^list\b/i, 'list'],
]
const NOTHING = /^(?:null|undefined|None)$/
const ANYTHING = /^(?:any|unknown|object|interface\{\}|[A-Z]\d?)$/i

const kindsOf = (type: string) =>
  type
    .split('|')
    .filter((each) => each && !NOTHING.test(each))
    .map((each) => KINDS.find(([words]) => words.test(each))?.[1] ?? each)

/**
 * Whether a parameter certainly accepts something else than before. A named type may be an alias of the old one, so it
 * counts only if the parameter was renamed as well: `userId: string` and `user: User`.
 */
function isOther(was: Parameter, is: Parameter): boolean {
  const [old, now] = [kindsOf(was.type), kindsOf(is.type)]
  const haveKinds = (kinds: readonly string[]) => kinds.every((kind) => KINDS.some(([, name]) => name === kind))
  if (old.length === 0 || now.length === 0 || !haveKinds(old) || old.some((kind) => now.includes(kind))) return false
  return haveKinds(now) || (was.name !== is.name && !now.some((kind) => ANYTHING.test(kind)))
}

// `public readonly id`, `...rest`, `*args`
const NAME = /^(?:(?:public|private|protected|readonly|override)\s+)*(?:\.\.\.|\*{1,2})?([\w$]*)/
// `?: string = 'open'`, after the name or the destructured object
const KIND = /^\s*(\?)?\s*(?::\s*((?:[^=]|=>)*?))?\s*(=(?![=>])[\s\S]*)?$/

// Fixed values as defaults usually keep the behavior for existing callers: `digits = 2`, but not `at = new Date()`.
const AS_BEFORE =
  /^=\s*(?:null|undefined|None|false|true|-?[\d._]+|'[^']*'|"[^"]*"|\[\]|\{\}|\(\)|new (?:Set|Map)(?:<[^()]*>)?\(\))(?:\s+as\s[^=]*)?\s*$/i

/** Returns the positional parameters, and those that can only be passed by name. */
function parametersIn(
  { list, text, isComponent }: ParameterList,
  language: LanguageId,
): { order: readonly Parameter[]; named: readonly Parameter[] } {
  const { syntax, passing } = READERS[language]
  const code = codeOf(list.slice(1, -1), syntax)
  const parts = partsBetween(code, 0, code.text.length)
  if (passing === 'positions') return { order: goParameters(parts), named: [] }
  const all = parts.map((part) => parameterOf(part, text, isComponent))
  if (passing === 'objects') return { order: all, named: [] }
  const taken = all.filter(({ name }, at) => name !== '/' && (at > 0 || !/^(?:self|cls)$/.test(name)))
  const star = taken.findIndex(({ isRest }) => isRest)
  if (star === -1) return { order: taken, named: [] }
  // Parameters after a star are passed by name. The star itself takes arguments only if it has a name, as in `*args`.
  const isNamed = /^\*\w/.test(parts[all.indexOf(taken[star]!)]!)
  return {
    order: taken.slice(0, star + Number(isNamed)),
    named: taken.slice(star + Number(isNamed)).filter(({ name }) => name),
  }
}

function parameterOf(part: string, text: string, isComponent = false): Parameter {
  const isApart = part.startsWith('{')
  const isRest = /^(?:\.\.\.|\*)/.test(part)
  const apart = isApart ? codeOf(part, 'script') : undefined
  const end = apart ? (apart.pair.get(0) ?? 0) + 1 : NAME.exec(part)![0].length
  const [, mark, type = '', value] = KIND.exec(part.slice(end)) ?? []
  const typed = fieldsOfType(type, text)
  const taken = apart && type === '' ? fieldsApart(partsBetween(apart, 1, end - 1), isComponent) : undefined
  return {
    name: isApart ? '' : NAME.exec(part)![1]!,
    type: type.replace(/\s/g, ''),
    mayBeLeftOut: isRest || !!mark || !!value,
    isOption: isRest || (value ? AS_BEFORE.test(value) : !!mark),
    isRest,
    ...((typed ?? taken) && { fields: typed ?? taken }),
  }
}

/** Returns the fields of a destructured object without a type. */
function fieldsApart(parts: readonly string[], isComponent: boolean): Fields {
  const isWhole = !parts.some((part) => part.startsWith('...'))
  return { needed: new Map(parts.map((part) => [NAME.exec(part)![1]!, !isComponent && !part.includes('=')])), isWhole }
}

const LONGEST_TYPE = 10_000
const MEMBER = /(?:^|[{;,\n])\s*(?:readonly\s+)?([\w$]+)(\?)?\s*[:(]/g

/** Returns the fields of an object type, which is written inline or declared in the same file. */
function fieldsOfType(type: string, text: string): Fields | undefined {
  const name =
    /^[\w$]+$/.test(type) && new RegExp(`\\b(?:interface|type)\\s+${quoted(type)}\\b([^{};]*)(?=\\{)`).exec(text)
  const start = name ? name.index + name[0].length : 0
  const from = name ? text.slice(start, start + LONGEST_TYPE) : type
  const code = codeOf(from, 'script')
  const end = code.pair.get(0)
  if (end === undefined) return undefined
  const isWhole = name
    ? !/extends|&/.test(name[1]!) && !/^\s*&/.test(from.slice(end + 1))
    : end === from.trimEnd().length - 1
  const members = withoutInner(code.bare.slice(1, end))
  return { needed: new Map(Array.from(members.matchAll(MEMBER), ([, member = '', mark]) => [member, !mark])), isWhole }
}

/** Removes the members of nested types. */
function withoutInner(members: string): string {
  const less = members.replace(/\{[^{}]*\}|\([^()]*\)(?=\s*=>)/g, '')
  return less === members ? members : withoutInner(less)
}

/** Starts with the last parameter, because several may share a type: `a, b int`. */
function goParameters(parts: readonly string[]): Parameter[] {
  let lastType = ''
  const all = parts.toReversed().map((part): Parameter => {
    const [, name = part, type] = /^(\w+)\s+(.+)$/s.exec(part) ?? []
    lastType = type ?? lastType
    const isRest = lastType.startsWith('...')
    return { name, type: lastType.replace(/\s/g, ''), mayBeLeftOut: isRest, isOption: isRest, isRest }
  })
  return all.reverse()
}
