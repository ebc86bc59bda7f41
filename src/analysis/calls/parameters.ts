import type { LanguageId } from '../../../common/records/profile.ts'
import { quoted } from '../../packs/contract.ts'
import { codeOf, partsBetween } from '../../packs/shared/code.ts'

/** What a call hands over in one place, or under one name. */
interface Parameter {
  name: string
  /** Empty when the list tells none. */
  type: string
  mayBeLeftOut: boolean
  /** What is taken from an object that the list takes apart. */
  fields?: readonly Parameter[]
}

/** A parameter list, from bracket to bracket, with the text of its file. */
export interface ParameterList {
  list: string
  text: string
}

/**
 * Whether a function can still be called as it was before its parameters changed. What it takes anew counts also where it may be
 * left out: callers that stay as they are don't hand it over, and that is worth a look.
 */
export function takesOldCalls(before: ParameterList, after: ParameterList, language: LanguageId): boolean {
  if (plain(before.list) === plain(after.list)) return true
  // Go's callers know nothing of a parameter's name.
  if (language === 'go') return goTypes(before.list) === goTypes(after.list)
  const [old = [], now = []] = [before, after].map(({ list, text }) => parametersIn(list.slice(1, -1), text))
  if (language !== 'python') return takesInOrder(now, old, after.text)
  // What follows a star goes by its name alone, and what stands before it by its place or its name.
  const [oldOrder, nowOrder] = [old, now].map((all) => all.slice(0, starIn(all)))
  const isSameOrder = oldOrder!.every(({ name }, at) => name === nowOrder![at]?.name)
  return isSameOrder && now.length <= old.length && takesByName(now, old)
}

const plain = (list: string) => list.replace(/\s/g, '').replace(/,\)$/, ')')

function starIn(parameters: readonly Parameter[]): number {
  const star = parameters.findIndex(({ name }) => name === '*')
  return star === -1 ? parameters.length : star
}

const takesInOrder = (now: readonly Parameter[], old: readonly Parameter[], text: string): boolean =>
  now.length <= old.length && old.every((was, at) => !!now[at] && takes(now[at], was, text))

/** What is no longer taken from an object may still be given, if the type has it that the text declares. */
const takesByName = (now: readonly Parameter[], old: readonly Parameter[], text = ''): boolean =>
  old.every((was) => {
    const is = now.find(({ name }) => name === was.name)
    return is ? takes(is, was, text) : hasMember(text, was.name)
  }) && now.every(({ name, mayBeLeftOut }) => mayBeLeftOut || old.some((was) => was.name === name))

/** Whether a parameter takes what another one took. */
function takes(is: Parameter, was: Parameter, text: string): boolean {
  if (was.mayBeLeftOut && !is.mayBeLeftOut) return false
  if (!was.fields || !is.fields) return takesType(is.type, was.type)
  return takesByName(is.fields, was.fields, text)
}

/** A type takes another one when it is the same, has it among others, or says nothing. */
function takesType(is: string, was: string): boolean {
  const kinds = is.split('|')
  return /^(?:any|unknown)?$/.test(is) || was === '' || was.split('|').every((kind) => kinds.includes(kind))
}

/** Whether a type in a text has a member, which callers may leave out if `mark` is "?". */
const hasMember = (text: string, name: string, mark = '\\??'): boolean =>
  new RegExp(`(?<![\\w$])${quoted(name)}${mark}\\s*:`).test(text)

function parametersIn(list: string, text: string): Parameter[] {
  const code = codeOf(list, 'script')
  return partsBetween(code, 0, list.length).map((part) => parameterOf(part, text))
}

// `...rest`, `*args`, and the star alone
const REST = /^(?:\.\.\.|\*)/
const NAME = /^(?:(?:public|private|protected|readonly|override)\s+)*([\w$]+)/
// `?: string = 'open'`, behind the name or the object that is taken apart
const KIND = /^\s*(\?)?\s*(?::\s*((?:[^=]|=>)*?))?\s*(=(?![=>])[\s\S]*)?$/

function parameterOf(part: string, text: string): Parameter {
  const isApart = part.startsWith('{')
  const end = isApart ? (codeOf(part, 'script').pair.get(0) ?? 0) + 1 : (NAME.exec(part)?.[0].length ?? 0)
  const [, mark, type = '', value] = KIND.exec(part.slice(end)) ?? []
  const mayBeLeftOut = REST.test(part) || !!mark || !!value
  if (!isApart) return { name: NAME.exec(part)?.[1] ?? part, type: type.replace(/\s/g, ''), mayBeLeftOut }
  const members = type.startsWith('{') ? type : text
  const fields = parametersIn(part.slice(1, end - 1), text).map((field) => ({
    ...field,
    type: '',
    mayBeLeftOut: field.mayBeLeftOut || hasMember(members, field.name, '\\?'),
  }))
  return { name: '', type: '', mayBeLeftOut, fields }
}

/** The types of a list in Go, where several names may share one: `a, b int`. */
function goTypes(list: string): string {
  const types: string[] = []
  for (const part of partsBetween(codeOf(list.slice(1, -1), 'script'), 0, list.length - 2).reverse())
    types.push(/^\w+\s+(.+)$/s.exec(part)?.[1] ?? types.at(-1) ?? part)
  return types.join()
}
