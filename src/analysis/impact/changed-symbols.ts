import { once } from '../../../common/once.ts'
import type { DiffLine } from '../../../common/records/diff.ts'
import type { ImpactUse } from '../../../common/records/findings.ts'
import { type Declared, quoted } from '../../packs/contract.ts'
import { functionsOf, languageOf } from '../../packs/registry.ts'
import { STRING } from '../../packs/shared/code.ts'
import { memberName } from '../../packs/shared/member-name.ts'
import { parenthesesAt } from '../../packs/shared/parentheses.ts'
import { BRACKETS, ownersOf } from '../calls/changed-functions.ts'
import { classAround, classesOf } from '../calls/classes.ts'
import { codeOfBody, doTheSame, optionsOf, type Renamed } from '../calls/refactored.ts'
import type { ChangedFile } from '../reading/run.ts'
import { type Body, bodiesOf, startWithDecorators } from '../text/bodies.ts'
import { COMMENT_ONLY_LINE } from '../text/comment-lines.ts'
import { addsSetting, codeWithoutForm, settingIn, withoutForm } from '../text/edits.ts'
import type { Option } from '../text/token-ranges.ts'
import { type Cause, dependentsOf, extendedAt } from './dependents.ts'
import { CONSTRUCTOR, CONSTRUCTORS, type Members, membersIn, STORE } from './members.ts'
import { type Incompatibility, incompatibilities } from './parameters.ts'
import { type AffectedNames, affectedNames } from './reached-edits.ts'
import { documentedFields, similarFields } from './similar-fields.ts'

/** How a name changed: it was edited or removed, or its parameters are different. */
export interface ChangedSymbol {
  why: ImpactUse['why']
  /**
   * Incompatibilities with existing calls. If several functions share the name, there is a list for each pair of an old
   * and a new one, and a call breaks only if all lists apply.
   */
  misfits?: readonly (readonly Incompatibility[])[]
  /** The new options of a function, if it only changed for the callers that pass them. */
  options?: readonly Option[]
  /** The classes whose methods of this name changed, if only methods did. */
  owners?: readonly string[]
  /** The members that changed, if only these did. */
  members?: readonly string[]
  /** The kind of declaration that has these members. */
  of?: Members['of']
  /** The changed methods of the class, including those that depend on changed code. Frameworks may call them. */
  methods?: readonly string[]
  /** The removed methods of the class, which those that inherit from it may call. */
  gone?: readonly string[]
  /** Whether classes that inherit from this one inherit something changed. */
  isInherited?: true
  /** Set on functions. The arguments of a call may exclude the edited code. */
  affected?: AffectedNames
  /** Whether it only changed because functions are registered at it: `@app.get('/orders')`. */
  isRegistry?: true
}

/**
 * Stands for the new fields of a class, which frameworks read from requests and write to responses. Before a name, it
 * stands for the edited tags or options of that field.
 */
export const NEW_FIELD = '\0'

/** Stands for edited tags that only document the fields of a struct. */
export const DOCUMENTED = `${NEW_FIELD}jsonschema`

/** By name; methods don't include their type. */
export type ChangedSymbols = ReadonlyMap<string, ChangedSymbol>

/** Code that reads settings usually doesn't depend on an edited one: `loadConfig()` */
const IS_CONFIG = /^(?:(?:load|parse|read)\w*)?(?:config|settings|env)$/i
/** Whether these are resolvers in Graphene, which only run for requests that read their field. */
export const areResolvers = (methods: readonly string[]): boolean =>
  methods.length > 0 && methods.every((method) => method.startsWith('resolve_'))
const CONSTANT = /^[A-Z][A-Z\d_]*$/
// `} as const satisfies Rates`
const TYPE_AT_END = /^\s*\}\s*(?:as\s+const\b\s*)?(?:satisfies\b[^=;]*)?;?\s*$/
const MOST_PARAMETER_LINES = 40
const MOST_OF_ONE_NAME = 50
const typeOfMethod = (name: string): string | undefined => /^(.+)\./.exec(name)?.[1]
const GO_RECEIVER = /^func\s*\([^)]*\)/

/** Returns the names that other files can use and that the change touches, based on the texts before and after. */
export function changedSymbols(
  file: Pick<ChangedFile, 'path' | 'content' | 'hunks'> & Partial<Pick<ChangedFile, 'fns'>>,
  before: string,
  renamed: Renamed = new Map(),
): ChangedSymbols {
  const { path, content: after, fns } = file
  const [old, now] = [spansOf(path, before), spansOf(path, after, fns)]
  if (old.all.length + now.all.length === 0) return new Map()
  const names = new Set([...now.all.map(({ name }) => name), ...(now.shared ?? [])])
  const found = new Map<string, ImpactUse['why']>()
  const owners = new Map<string, Set<string | undefined>>()
  const members = new Map<string, Set<string | undefined>>()
  const touch = (name: string, type?: string, member?: string) => {
    const { of, names: known, isPlain } = old.membersOf(name)
    // Other files don't use a new member of a class yet, but they may read all members of an object.
    const isNew =
      (of === 'type' || of === 'enum') && member !== undefined && member !== CONSTRUCTOR && !known.has(member)
    const isPythonField = path.endsWith('.py') && !isPlain && !CONSTANT.test(member ?? '')
    const isField = isNew && of === 'type' && (member.startsWith(NEW_FIELD) || isPythonField)
    if (!names.has(name) || (isNew && !isField)) return
    found.set(name, 'changed')
    owners.set(name, (owners.get(name) ?? new Set()).add(type))
    members.set(name, (members.get(name) ?? new Set()).add(isNew && !member.startsWith(NEW_FIELD) ? NEW_FIELD : member))
  }
  const isScript = languageOf(path).id === 'typescript'
  const edited = withoutForm(file).flatMap((hunk) => hunk.lines.filter((line) => !addsSetting(line, hunk)))
  const similar = once(() =>
    similarFields(
      path,
      file.hunks,
      ({ t, oldNo = 0, newNo = 0 }) => (t === '+' ? now.ownersOf(newNo) : old.ownersOf(oldNo))[0],
    ),
  )
  const documented = documentedFields(path, file.hunks)
  // The names that other statements extend: `app.use(place)`
  const extended = new Map<string, Cause>()
  const imports: DiffLine[] = []
  for (const edit of edited) {
    const { t, text, oldNo = 0, newNo = 0 } = edit
    if (t === ' ' || BRACKETS.test(text) || TYPE_AT_END.test(text) || COMMENT_ONLY_LINE.test(text)) continue
    const [side, line] = t === '+' ? [now, newNo] : [old, oldNo]
    const owners = side.ownersOf(line)
    const isRemoved = t === '-' && owners.some((name) => !names.has(name))
    const removed = isRemoved
      ? old.bodies.find((body) => body.line <= line && line < body.end && !names.has(body.name))
      : undefined
    // A function inside of a removed one may have the same name as another.
    const isGone = (name: string) =>
      !!removed && old.bodies.some((each) => each.name === name && removed.line < each.line && each.end <= removed.end)
    const around = removed ? owners.filter((name) => !isGone(name)) : owners
    if (around.length === 0) imports.push(edit)
    const statement = around.length === 0 ? extendedAt(side.lines, line) : undefined
    if (statement && (!statement.members || !extended.has(statement.name))) extended.set(statement.name, statement)
    for (const name of around) {
      // Listed functions have names of their own.
      if (name === UNNAMED && LISTED.test(text)) continue
      const type = side.classAt(line)
      const { of, at } = side.membersOf(name)
      const edited =
        of !== (isScript ? 'schema' : 'type') || !similar().has(edit)
          ? (at(line) ?? settingIn(text))
          : documented.has(edit)
            ? DOCUMENTED
            : `${NEW_FIELD}${at(line) ?? ''}`
      for (const member of edited?.split(' ') ?? [undefined]) touch(name, type, member)
      if (type && CONSTRUCTORS.includes(name)) {
        const fields = side.membersOf(type).setAt(line)
        const isNew = t === '+' && fields.length > 0 && !fields.some((each) => old.membersOf(type).names.has(each))
        for (const member of isNew ? fields : [CONSTRUCTOR, ...fields]) touch(type, undefined, member)
      }
    }
  }
  for (const name of found.keys()) {
    // In Python, the indentation matters.
    const code = path.endsWith('.py') && now.functionsCalled(name).length > 0 ? '' : now.codeOf(name)
    // It was only moved, or documented.
    if (code && code === old.codeOf(name)) found.delete(name)
  }
  for (const { name } of old.all)
    if (name !== UNNAMED && !names.has(name) && !isRenamedDefault(path, name, before, after))
      found.set(name, isInherited(before, memberName(name)) ? 'changed' : 'removed')

  const declared = new Set([...old.declarations, ...now.declarations].map(({ name }) => name))
  const symbols = new Map<string, ChangedSymbol>()
  const causes: Cause[] = []
  // The edited fields of schemas, by name
  const fields = new Map<string, readonly string[]>()
  const types = once(() => new Set(languageOf(path).pureTypes?.(after)))
  const [oldNames, nowNames] = [old, now].map(({ all }) => new Set(all.map(({ name }) => name))) as [
    Set<string>,
    Set<string>,
  ]
  for (const [name, change] of found) {
    const type = typeOfMethod(name)
    // Nothing uses a new type yet. Its methods may have the same names as those of other types.
    if (type && !oldNames.has(name) && !oldNames.has(type)) continue
    // A name in capitals without a declaration is a macro or a constant that was mistaken for a function.
    if (name === 'constructor' || (/^[A-Z_]+$/.test(name) && !declared.has(name))) continue
    const isClass = members.get(name)?.has(CONSTRUCTOR) ?? false
    const misfits = change === 'changed' ? misfitsBetween(path, name, old, now, isClass) : []
    const oldName = oldNames.has(name) ? name : (renamed.get(name) ?? name)
    const [was, is] = [old.functionsCalled(oldName), now.functionsCalled(name)]
    const isSameValue = () => {
      const [before, after] = [old, now].map((side) => side.valuesCalled(name)) as [string[], string[]]
      return after.length > 0 && doTheSame(path, before, after, renamed)
    }
    if (change === 'changed' && is.length === 0 && isSameValue()) continue
    if (change === 'changed' && misfits.length === 0 && is.length > 0 && doTheSame(path, was, is, renamed)) continue
    // Existing callers don't use a new result.
    if (change === 'changed' && was.length === 1 && is.length === 1 && onlyReturnsMore(was[0]!, is[0]!)) continue
    const options =
      misfits.length === 0 && was.length === 1 && is.length === 1
        ? optionsOf(path, was[0]!, is[0]!, renamed, after)
        : undefined
    const allOf = (known: typeof owners) => {
      const all = [...(change === 'changed' ? (known.get(name) ?? []) : [])]
      return all.length > 0 && !all.includes(undefined) ? all.flatMap((each) => each ?? []) : undefined
    }
    const { of, dependingOn } = now.membersOf(name)
    const [classes, edited] = [allOf(owners), allOf(members)]
    if (of === 'schema' && edited)
      fields.set(
        name,
        edited.filter((each) => old.membersOf(name).names.has(each)),
      )
    // Code that uses a schema depends on all of its fields, except for settings.
    const isWhole = of === 'schema' && !edited?.every((each) => CONSTANT.test(each))
    const parts = edited && !isWhole ? dependingOn(edited) : undefined
    // Other code behaves the same with another type. Only edited members may no longer fit.
    if (!parts && change === 'changed' && isScript && types().has(name)) continue
    const symbol: ChangedSymbol = {
      ...(misfits.length > 0 ? { why: 'params', misfits } : { why: change }),
      ...(options && { options }),
      ...(classes && { owners: classes }),
      ...(parts && { members: parts, of }),
    }
    const own = memberName(name)
    if (of === 'type') causes.push({ name: own, isClass: true })
    else if (nowNames.has(name) && !options && !IS_CONFIG.test(own))
      causes.push(...(type ? [type] : (classes ?? [undefined])).map((type) => ({ name: own, type, members: parts })))
    const namesake = symbols.get(own)
    if (!namesake || namesake.why === 'changed' || symbol.why !== 'changed') symbols.set(own, symbol)
  }
  for (const [name, statement] of extended) if (oldNames.has(name) && !found.has(name)) causes.push(statement)
  const dependents = dependentsOf(causes, path, after, now.bodies, now.others)
  const all = [...causes, ...dependents]
  const methods = all.filter(({ type }) => type)
  const changedNames = new Set(all.flatMap(({ name, type }) => (type ? [] : name)))
  // Nothing inherits a new method yet, unless it extends the one of another class.
  const isNew = ({ name, type }: Cause) =>
    !oldNames.has(name) && !oldNames.has(`${type}.${name}`) && !isInherited(after, name)
  for (const { name, type, isClass, members } of all) {
    const symbol = symbols.get(name)
    if (!symbol && isScript && types().has(name)) {
      // `type Order = z.infer<typeof order>`, `type Orders = ReturnType<typeof createOrders>`
      const [, isResult, source = ''] = /(ReturnType<)?\btypeof([\w$]+)/.exec(now.codeOf(name)) ?? []
      const results = () =>
        symbols.get(source)?.members ?? [...changedNames].filter((each) => each !== source && each !== name)
      const members = fields.get(source) ?? (isResult && changedNames.has(source) ? results() : [])
      if (members.length > 0) symbols.set(name, { why: 'changed', members, of: 'type' })
      continue
    }
    const isMethodOfType = oldNames.has(`${type}.${name}`)
    if (isClass && oldNames.has(name)) {
      const own = methods.filter((each) => each.type === name)
      const members = symbol?.members ?? []
      const isOwn = own.length > 0 || members.length > 0
      // Other types of a GraphQL API only refer to the type of the resolver.
      if (!isOwn && areResolvers(methods.map((each) => each.name))) continue
      symbols.set(name, {
        ...(symbol ?? { why: 'changed', members }),
        methods: [...members, ...(isOwn ? own : methods).map((each) => each.name)],
        ...((!isOwn || members.length > 0 || !own.every(isNew)) && { isInherited: true }),
      })
    } else if (!symbol && (isMethodOfType || oldNames.has(name))) {
      // `const orders = { find, pay }`
      const parts = type ? undefined : now.membersOf(name).naming?.(changedNames)
      symbols.set(name, {
        why: 'changed',
        ...(parts && parts.length > 0 && { members: parts, of: 'object' }),
        ...(type && !isMethodOfType && { owners: [type] }),
        ...(members?.length === 0 && { isRegistry: true }),
      })
    }
  }
  // With another base class, it may inherit the method.
  const hasSameBase = (type: string) =>
    nowNames.has(type) && old.all.some((each) => each.name === type && now.lines.includes(old.lines[each.line - 1]!))
  for (const { name, line } of old.functions) {
    const type = found.get(name) === 'removed' ? old.classAt(line) : undefined
    if (!type || !hasSameBase(type)) continue
    const symbol = symbols.get(type) ?? { why: 'changed', members: [] }
    symbols.set(type, { ...symbol, gone: [...(symbol.gone ?? []), name] })
  }
  // Methods may read these: `self.limit`
  const own = Array.from(members).flatMap(([name, each]) => (now.membersOf(name).of === 'type' ? [...each] : []))
  const affected = affectedNames(
    new Set([...all.map(({ name }) => name), ...own, ...importedElsewhere(imports)]),
    old,
    now,
  )
  for (const [name, symbol] of symbols)
    if (symbol.why === 'changed' && affected.functions.has(name) && !own.includes(undefined))
      symbols.set(name, { ...symbol, affected })
  for (const name of symbols.keys())
    if (old.shared && !old.shared.has(name) && !now.shared?.has(name)) symbols.delete(name)
  return symbols
}

const SOURCE = /['"]([^'"]+)['"]|\bfrom\s+([\w.]+)/

/** Returns the names that a file no longer imports from the same module, based on its edited lines outside of declarations. */
function importedElsewhere(lines: readonly DiffLine[]): string[] {
  const importsOn = (side: DiffLine['t']) =>
    lines.flatMap(({ t, text }) => {
      const source = SOURCE.exec(text)?.slice(1).find(Boolean) ?? ''
      return t === side ? (text.match(/[\w$]+/g) ?? []).map((name) => `${name} ${source}`) : []
    })
  const now = new Set(importsOn('+'))
  return importsOn('-').flatMap((each) => (now.has(each) ? [] : each.split(' ', 1)))
}

const TEXT = String.raw`(?:${STRING}|[\w.]+)`
// `total = Int(description="The total", deprecation_reason=USE_SUM)`
const DESCRIPTION = new RegExp(
  String.raw`,?\s*\b(?:deprecation_reason|description)\s*=\s*(?:\([^()]*\)|${TEXT}(?:\s*\+\s*${TEXT})*)(?=\s*[,)\n])`,
  'g',
)

/** Leaves out the descriptions for the documentation of an API. */
function withoutDescriptions(path: string, lines: readonly string[]): readonly string[] {
  const hasDescription = path.endsWith('.py') && lines.some((line) => /(?:description|reason)\s*=/.test(line))
  return hasDescription ? lines.join('\n').replace(DESCRIPTION, '').split('\n') : lines
}

// `return order`, `return () => close()`
const LAST_RETURN = /\n[ \t]*return[ \t]+(?:[\w$.]+|lambda\b[^\n]*|\([^()\n]*\)\s*=>[^\n{}]*);?(?=\s*\}?\s*$)/

/** Whether a function without a result only got one that is returned at its end. */
const onlyReturnsMore = (was: string, is: string): boolean =>
  !/^\s*@|\breturn[ \t]+[^\s;}]|\byield\b|=>(?!\s*\{)/.test(was) &&
  LAST_RETURN.test(is) &&
  codeWithoutForm([was]) === codeWithoutForm([is.replace(LAST_RETURN, '')])

/** Whether a method calls the inherited one, which callers still find after it is removed. */
const isInherited = (text: string, name: string): boolean =>
  new RegExp(`\\bsuper(?:\\([^()]*\\))?\\.${quoted(name)}\\(`).test(text)

const HAS_DEFAULT = /\bexport\s+default\b|\bas\s+default\b|\bexports\b/

/** Whether a name was only declared for the default export, which others import under names of their own. */
const isRenamedDefault = (path: string, name: string, before: string, after: string): boolean =>
  HAS_DEFAULT.test(after) &&
  !!languageOf(path)
    .given?.(before)
    .some((each) => each.name === 'default' && each.own === name)

interface Spans {
  text: string
  /** The functions and the other declarations. */
  bodies: readonly Body[]
  others: readonly Body[]
  lines: readonly string[]
  functions: readonly Declared[]
  declarations: readonly Declared[]
  all: readonly Declared[]
  /** Returns the functions that contain a line, or else the declarations. */
  ownersOf(line: number): string[]
  /** Returns the class around a line, except on the line that declares it. */
  classAt(line: number): string | undefined
  /** Returns the unformatted code of everything with a name; '' if there is none. */
  codeOf(name: string): string
  /** Returns the code of each function with a name. */
  functionsCalled(name: string): string[]
  /** Returns the code of each constant or variable with a name. */
  valuesCalled(name: string): string[]
  membersOf(name: string): Members
  /** The names that other files can use; undefined if that is all of them. */
  shared: ReadonlySet<string> | undefined
}

// `pay,`, `...taxes,`
const LISTED = /^\s*(?:\.{3})?[\w$.]+\s*,?\s*$/

/** Stands for a default export without a name. */
export const UNNAMED = 'default'
// `export default {`, `module.exports = (req, res) =>`. The group is set if it isn't a function.
const EXPORTS_UNNAMED =
  /^(?:export\s+default|export\s*=|module\.exports\s*=)\s*(?:(\{\s*$|\[|class\s*(?:\{|extends\b))|\(|[\w$]+\s*=>|(?:async\b\s*)?(?:\(|function\s*\*?\s*\())/

function spansOf(path: string, text: string, functions = functionsOf(text, path)): Spans {
  const reader = languageOf(path)
  const lines = text.split('\n')
  const at = reader.given ? lines.findIndex((each) => EXPORTS_UNNAMED.test(each)) : -1
  const declarations = [...reader.declarations(text), ...(at === -1 ? [] : [{ name: UNNAMED, line: at + 1 }])]
  const [bodies, others] = [bodiesOf(lines, functions), bodiesOf(lines, declarations)]
  const shared = reader.shared && new Set([...reader.shared(text, functions), UNNAMED])
  const isFunction = at !== -1 && !EXPORTS_UNNAMED.exec(lines[at]!)?.[1]
  const unnamed = isFunction ? others.find(({ name }) => name === UNNAMED) : undefined
  const classes = once(() => classesOf(lines))
  const stores = once(() => others.filter((each) => STORE.test(lines[each.line - 1] ?? '')))
  return {
    classAt: (line) => classAround(classes(), line),
    membersOf: membersIn(lines, [...bodies, ...others]),
    text,
    bodies,
    others,
    lines,
    functions,
    declarations,
    all: [...functions, ...declarations],
    ownersOf: (line) => {
      const owners = ownersOf(lines, bodies, line)
      if (owners.length === 0) return ownersOf(lines, others, line)
      // Its actions are functions, but others only call them as members of the store.
      const store = stores().find((each) => each.line < line && line < each.end)
      if (store) return [...owners, store.name]
      return unnamed && unnamed.line < line && line < unnamed.end ? [...owners, UNNAMED] : owners
    },
    codeOf: (name) =>
      [...bodies, ...others]
        .filter((each) => each.name === name)
        .map(({ line, end }) =>
          codeWithoutForm(
            inAnyOrder(withoutDescriptions(path, lines.slice(startWithDecorators(lines, line) - 1, end - 1))),
          ).replace(GROUPED, ''),
        )
        .join('\n'),
    valuesCalled: (name) =>
      others.flatMap((each) =>
        each.name === name && VALUE.test(lines[each.line - 1] ?? '') ? codeOfBody(lines, each) : [],
      ),
    functionsCalled: (name) => bodies.flatMap((each) => (each.name === name ? codeOfBody(lines, each) : [])),
    shared,
  }
}

// `export const rates =`, `rates: dict[str, int] =`
const VALUE = /^(?:(?:export\s+)?(?:const|let|var)\s|\w+\s*(?::[^=]*)?=)/

const GO_STRUCT = /^type \w+ (?:struct|interface) \{/

/** Sorts the members of a Go struct or interface, whose order doesn't matter to others. */
const inAnyOrder = (lines: readonly string[]): readonly string[] =>
  GO_STRUCT.test(lines[0] ?? '') ? lines.map((line) => codeWithoutForm([line])).sort() : lines

// In Go, a constant or variable may be moved into a group: `const (`
const GROUPED = /^(?:const|var)(?=\w+=)/

/**
 * Returns what breaks callers of a name; empty if one of its functions still accepts the same arguments. For a
 * class, they are those of its constructor.
 */
function misfitsBetween(path: string, name: string, old: Spans, now: Spans, isClass: boolean): Incompatibility[][] {
  const [before = [], after = []] = [old, now].map(({ functions, lines, text, classAt }) =>
    functions
      .filter((fn) => (isClass ? CONSTRUCTORS.includes(fn.name) && classAt(fn.line) === name : fn.name === name))
      .slice(0, MOST_OF_ONE_NAME)
      .map((fn) => ({ list: listAt(lines, fn.line), text, isComponent: /^[A-Z]/.test(name) })),
  )
  // An incomplete parameter list proves nothing.
  if (![...before, ...after].every(({ list }) => list)) return []
  const misfits = before.flatMap((was) => after.map((is) => incompatibilities(was, is, languageOf(path).id)))
  return misfits.every((list) => list.length > 0) ? misfits : []
}

// Wrappers that keep the parameters of a function: `getOrder = cache(async (id) => …)`.
const CALLED_ALIKE =
  /^[^(\n]*=\s*(?:\w+\.)?(?:\w*[cC]ache|memo|memoize|once|debounce|throttle|useCallback)\s*(?:<[^()]{0,500}>)?\(\s*(?:async\b\s*)?(?:function\b[\s\w]*)?(?=\()/

/** Returns the parameter list of the function that starts at a line; '' if it is unknown. */
function listAt(lines: readonly string[], line: number): string {
  const text = lines
    .slice(line - 1, line - 1 + MOST_PARAMETER_LINES)
    .join('\n')
    .replace(GO_RECEIVER, '')
    .replace(CALLED_ALIKE, '')
  const { all = '', after = '' } = parenthesesAt(text, 0) ?? {}
  // In `place = withUser(…)`, the parentheses contain arguments, not parameters.
  return /^\s*(?:[;,)]|$)/.test(after) ? '' : all
}
