import type { Call, Given, Interpreter } from '../../program/language.ts'
import { truth } from '../../program/operations.ts'
import { ClassValue, isText, Library, List, ModuleValue, Thing, type Value } from '../../program/values.ts'
import { familyOf } from './views.ts'

const INSPECTS = /^(?:isinstance|issubclass|hasattr|inspect\.(?:isclass|getmembers))$/
const TEXT_TYPE = /(?:^|\.)(?:str|unicode|basestring|string_types|text_type)$/

/** Calls a function that inspects the members or the type of a value; undefined for all others. */
export function callInspection(run: Interpreter, name: string, given: readonly Given[], call: Call): Value | undefined {
  if (name === 'getattr') return attributeOf(run, given, call)
  if (!INSPECTS.test(name) || !given[0]) return undefined
  const type = given[1]?.value
  // Other types don't matter, so the modules that declare them needn't run.
  if (name === 'isinstance' && !(type instanceof Library && TEXT_TYPE.test(type.name))) return undefined
  const second = run.force(type ?? null)
  const first = run.force(given[0].value)
  switch (name) {
    case 'isinstance':
      return isText(first) || (first instanceof List ? false : undefined)
    case 'issubclass':
      return isSubclass(run, first, second)
    case 'hasattr':
      return typeof second === 'string' ? hasMember(first, second) : undefined
    case 'inspect.isclass':
      return first instanceof ClassValue || (first instanceof Library && /(?:^|\.)[A-Z]\w*$/.test(first.name))
    default:
      return first instanceof ModuleValue ? membersOf(run, first, given[1], call) : undefined
  }
}

/** `getattr(settings, 'API_PREFIX', '')` */
function attributeOf(run: Interpreter, given: readonly Given[], { file, code }: Call): Value {
  const [of = null, name = null, otherwise = null] = given.map(({ value }) => value)
  const key = run.force(name)
  if (typeof key !== 'string') return new Thing()
  const found = run.member(of, key)
  // The settings near the call apply.
  if (found instanceof Thing) found.origin ??= { file, code }
  const standard = run.force(otherwise)
  // A feature may be on, whatever its default is.
  const isUseful = standard !== null && typeof standard !== 'boolean'
  return isUseful && run.force(found) instanceof Thing ? standard : atDeclaration(found)
}

function hasMember(of: Value, name: string): boolean | undefined {
  if (of instanceof ModuleValue) return of.member(name) !== undefined
  const has = (type: ClassValue) => type.ownValue(name) !== undefined || type.method(name) !== undefined
  // A base class in a library may have the attribute, too.
  return (of instanceof ClassValue && familyOf(of).family.some(has)) || undefined
}

/** Returns pairs of names and values, as far as the predicate accepts the values. */
function membersOf(run: Interpreter, module: ModuleValue, predicate: Given | undefined, call: Call): List {
  const isAccepted = (value: Value) =>
    !predicate || truth(run.force(run.invoke(predicate.value, [{ value, code: predicate.code }], call))) !== false
  const members = [...module.fields].filter(([, value]) => isAccepted(value))
  return new List(members.map(([name, value]) => new List([name, atDeclaration(value)])))
}

/** Returns a class with the place of its declaration, for code that finds it without naming it. */
export function atDeclaration(value: Value): Value {
  if (!(value instanceof ClassValue)) return value
  const { code, scope } = value
  const declaration = { is: 'class', code, from: code.from, to: code.to } as const
  return value.namedAt({ file: scope.file, code: declaration, row: declaration })
}

/** Returns undefined if the classes of a library decide it. */
function isSubclass(run: Interpreter, type: Value, base: Value): boolean | undefined {
  if (base instanceof List) {
    const results = base.items.map((item) => isSubclass(run, type, run.force(item)))
    return results.includes(true) || (results.includes(undefined) ? undefined : false)
  }
  if (!(type instanceof ClassValue || type instanceof Library)) return undefined
  const family = type instanceof ClassValue ? familyOf(type).family : []
  if (base instanceof ClassValue) return family.some(({ code }) => code === base.code)
  if (!(base instanceof Library)) return undefined
  const outer = type instanceof Library ? [type] : family.flatMap((each) => each.bases())
  const names = outer.flatMap((each) => (each instanceof Library ? each.name : []))
  const packageOf = (name: string) => name.replace(/\..*/, '')
  if (names.includes(base.name)) return true
  return names.some((name) => packageOf(name) === packageOf(base.name)) ? undefined : false
}
