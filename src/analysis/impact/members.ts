import { keeping, once } from '../../../common/once.ts'
import { quoted } from '../../packs/contract.ts'
import { isDecorator } from '../calls/changed-functions.ts'
import { type Body, endOfBody, startWithDecorators } from '../text/bodies.ts'
import { COMMENT_LINE } from '../text/comment-lines.ts'

/** Stands for the constructor among the members of a class. Injected classes are constructed elsewhere. */
export const CONSTRUCTOR = 'constructor'
/** The names of constructors. */
export const CONSTRUCTORS: readonly string[] = [CONSTRUCTOR, '__init__']

/** The members of an object, a type, an enum, or of the object that a function returns. */
export interface Members {
  /**
   * A factory is a function that returns an object with its own variables, like `useOrders`. The members of a result are the
   * keys of the objects that any other function returns. A schema has the fields of the type that is inferred from it.
   */
  of: 'object' | 'enum' | 'type' | 'factory' | 'result' | 'schema'
  names: ReadonlySet<string>
  /** Whether it is a Python class that inherits from no other one, so that no framework reads its members. */
  isPlain?: boolean
  /**
   * Returns the member to which a line belongs, also if it is above it like a decorator; undefined if it is unknown. In a
   * list of constants, those after the line follow, separated by spaces, because an edit may shift their values.
   */
  at(line: number): string | undefined
  /** Returns these members and those that depend on them; undefined if all may do. */
  dependingOn(members: readonly string[]): readonly string[] | undefined
  /** Returns the members whose code contains one of these names; undefined if other code does. */
  naming?(names: ReadonlySet<string>): readonly string[] | undefined
  /** Returns the fields that the statement at a line sets: `this.client = connect()`. */
  setAt(line: number): readonly string[]
}

// Also `defineMessages({`, which returns an object with the same keys
const OBJECT =
  /(?:=|\bdefault)\s*(?:(?:defineMessages|Object\.freeze|reactive|StyleSheet\.create)(?:<[^()]*>)?\(\s*)?\{\s*$/
// `const useCart = defineStore('cart', {`
export const STORE = /=\s*defineStore\((?:['"][^'"]*['"]\s*,\s*)?\{\s*$/
const PART_OF_STORE = /^(?:state|getters|actions)(?:\.|$)/
// `const order = z.object({`
const SCHEMA = /=\s*(?:\w+\.)?(?:strict|loose)?[oO]bject\(\s*\{\s*$/
// Also `type Order = {` and `type Order = Row & {`
const CLASS = /\b(?:class|enum|interface)\b.*[{<]\s*$|^(?:export\s+)?type\b[^=]*=[^{]*\{\s*$/
// Its members may be objects, too.
const TYPE = /^(?:export\s+)?(?:default\s+)?(?:interface|type)\b.*\{\s*$/
const PYTHON_CLASS = /^class\b.*:\s*(?:#.*)?$/
const ENUM = /\benum\b|\([^()]*(?:Enum|Choices)\b/
// `def pay(`, `class State(Enum):`, `ITEMS = 5`, `name: str`, `name = models.CharField()`. Frameworks read the other ones:
// `permission_classes = [...]`
const PYTHON_MEMBER =
  /^\s*(?:(?:async\s+)?def\s+(\w+)|class\s+(?!(?:Config|Meta|Params)\b)(\w+)|([A-Z][A-Z\d_]*|__slots__|__table_args__)\s*(?::[^=]*)?=(?!=)|(\w+)\s*(?::(?!\s*ClassVar)|=\s*(?:\w+\.)*\w*(?:[Cc]olumn|Field|Key|relationship)\())/
const PLAIN_CLASS = /^class\s+\w+\s*(?:\(\s*\))?:/
const PLAIN_MEMBER = /^\s*(?:(?:async\s+)?def\s+|class\s+)?(\w+)\s*[:=(]/
const STRUCT = /\b(?:struct|interface)\s*\{\s*$/
// `Name string`, `Width, Height int`, `Find(id int) error`
const FIELD = /^\s*(\w+)(?:(?:\s*,\s*\w+)*\s+[\w*[(]|\()/
const MODIFIERS = '(?:(?:async|declare|get|override|private|protected|public|readonly|set|static)\\s+)*'
const MEMBER = new RegExp(`^\\s*${MODIFIERS}['"]?([\\w$]+)['"]?\\s*(?:[?!]?\\s*[:=,;(<]|$)`)
// A template also reads the members.
const TEMPLATE = /^@(?:Component|Directive)\(/m
const DESCRIPTION = /^\s*(?:"""|"[^"]*"\s*$)/
const CLOSES = /^\s*[)\]}]/

const same = (members: readonly string[]) => members

const NONE: Members = { of: 'object', names: new Set(), at: () => undefined, dependingOn: same, setAt: () => [] }

/** Returns a function that finds the members of a declaration or a function by its name. */
export const membersIn = (lines: readonly string[], declared: readonly Body[]): ((name: string) => Members) =>
  keeping((name) => {
    const body = declared.find((each) => each.name === name)
    const first = lines[(body?.line ?? 0) - 1] ?? ''
    const isStruct = STRUCT.test(first)
    const isPython = PYTHON_CLASS.test(first)
    const isClass = isStruct || isPython || CLASS.test(first)
    if (!body) return NONE
    if (STORE.test(first)) return storeOf(lines, body)
    const isSchema = SCHEMA.test(first)
    if (!(isClass || isSchema || OBJECT.test(first))) return returnedBy(lines, body) ?? resultOf(lines, body)
    const inner = lines.slice(body.line, body.end - (isPython ? 1 : 2))
    const isPlain = PLAIN_CLASS.test(first)
    const ofPython = isPlain ? PLAIN_MEMBER : PYTHON_MEMBER
    const hasKeys = !isClass || (!isStruct && TYPE.test(first))
    const read = hasKeys ? readKeys(inner) : readMembers(inner, isPython ? ofPython : isStruct ? FIELD : MEMBER)
    const found = isPython ? withListed(read, inner) : read
    const of = isSchema ? 'schema' : !isClass ? 'object' : ENUM.test(first) ? 'enum' : 'type'
    const own = new RegExp(`(?<![\\w$.])(?:this|self|cls|${quoted(name)})\\??\\.([\\w$]+)(\\s*=(?!=))?`, 'g')
    const ownIn = keeping((text: string) => Array.from(text.matchAll(own), ([, member = '', set]) => ({ member, set })))
    const setIn = (texts: readonly string[]) =>
      texts.flatMap((text) => ownIn(text).flatMap(({ member, set }) => (set ? member : [])))
    const setAt = (at: number) => setIn(statementAt(inner, at))
    return {
      of,
      isPlain,
      names: new Set([...found.flatMap((each) => each?.split(' ') ?? []), ...(of === 'type' ? setIn(inner) : [])]),
      at: (line) => found[line - body.line - 1],
      dependingOn(changed) {
        if (of !== 'type') return changed
        if (TEMPLATE.test(lines.slice(startWithDecorators(lines, body.line) - 1, body.line).join('\n')))
          return undefined
        return dependingOn(changed, inner, (text, at, all) => {
          if (!ownIn(text).some(({ member }) => all.has(member))) return []
          return found[at] === CONSTRUCTOR ? [CONSTRUCTOR, ...setAt(at)] : (found[at]?.split(' ') ?? [undefined])
        })
      },
      ...(of === 'object' && {
        naming(changed) {
          const using = inner.flatMap((text, at) =>
            !COMMENT_LINE.test(text) && text.match(/[\w$]+/g)?.some((word) => changed.has(word)) ? [found[at]] : [],
          )
          return using.includes(undefined) ? undefined : using.flatMap((member) => member ?? [])
        },
      }),
      setAt: (line) => setAt(line - body.line - 1),
    }
  })

/** Returns the lines of the statement around one, which starts at the same level as the first line of its function. */
function statementAt(inner: readonly string[], at: number): readonly string[] {
  const level = levelOf(inner)
  const head = inner.findLastIndex((text, index) => index < at && indentOf(text) === level && !CLOSES.test(text))
  const body = inner.slice(head + 1, at + 1)
  const first = levelOf(body.filter((text) => indentOf(text) > level))
  const isStart = (text: string) => indentOf(text) === first && !CLOSES.test(text)
  const start = body.findLastIndex(isStart)
  const end = inner.findIndex((text, index) => index > at && (isStart(text) || indentOf(text) === level))
  return start === -1 ? [] : inner.slice(head + 1 + start, end === -1 ? undefined : end)
}

/** Returns members and those that depend on them. `from` returns the members that depend on a line; undefined for all. */
function dependingOn(
  changed: readonly string[],
  inner: readonly string[],
  from: (text: string, at: number, all: ReadonlySet<string>) => readonly (string | undefined)[],
): readonly string[] | undefined {
  const all = new Set(changed)
  // Each member is added once, and may be used above its declaration.
  for (let size = 0; size < all.size; ) {
    size = all.size
    for (const [at, text] of inner.entries())
      for (const member of COMMENT_LINE.test(text) ? [] : from(text, at, all)) {
        if (member === undefined) return undefined
        all.add(member)
      }
  }
  return [...all]
}

const RETURNS_OBJECT = /^\s*return\s*\{/
const DECLARES = /^\s*(?:(?:const|let|var)\s+|(?:async\s+)?function\*?\s+)([\w$]+)/
// `place,`, `place: placeOrder,`
const RETURNED = /^\s*([\w$]+)\s*(?:[:,]|$)/

/** Returns the variables of a function like `useOrders` that ends by returning an object with them. */
function returnedBy(lines: readonly string[], body: Body): Members | undefined {
  const inner = lines.slice(body.line, body.end - 2)
  const level = levelOf(inner)
  const last = inner.findLastIndex((text) => indentOf(text) === level && !CLOSES.test(text) && !COMMENT_LINE.test(text))
  if (last === -1 || !RETURNS_OBJECT.test(inner[last]!)) return undefined
  const found = withInnerKeys(readMembers(inner.slice(0, last), DECLARES), inner, OPENS_VALUE)
  const returned = inner.slice(last).map((text) => RETURNED.exec(text)?.[1])
  const members = [...found, undefined, ...returned.slice(1)]
  const keys = once(() => keysReturned(lines, body))
  const memberAt = (at: number) => members[at] ?? keys().get(body.line + 1 + at)
  return {
    of: 'factory',
    names: new Set(members.flatMap((each) => each ?? [])),
    at: (line) => memberAt(line - body.line - 1),
    dependingOn: (changed) =>
      dependingOn(changed, inner, (text, at, all) => {
        const member = memberAt(at)
        const words = new Set(text.match(/[\w$]+/g))
        const isUsed = (changed: string) => {
          const [name = '', key] = changed.split('.')
          if (key === undefined || !words.has(name)) return words.has(name)
          const isOwn = member?.split('.')[0] === name
          return isOwn ? text.includes(`${name}.${key}`) : !new RegExp(`${quoted(name)}\\.(?!${key}\\b)`).test(text)
        }
        if (![...all].some(isUsed)) return []
        // The object may be written on a single line.
        return member === undefined && at === last ? [] : [member]
      }),
    setAt: () => [],
  }
}

/** Returns the state, getters and actions of a store, which its users read as members. */
function storeOf(lines: readonly string[], body: Body): Members {
  const inner = lines.slice(body.line, body.end - 2)
  const found = withInnerKeys(readMembers(inner, MEMBER), inner, OPENS_PART).map(
    (key) => key?.replace(PART_OF_STORE, '') || undefined,
  )
  return {
    of: 'factory',
    names: new Set(found.flatMap((each) => each ?? [])),
    at: (line) => found[line - body.line - 1],
    dependingOn: (changed) =>
      dependingOn(changed, inner, (text, at, all) => {
        const read = Array.from(text.matchAll(/\b(?:this|state|store)\.([\w$]+)/g), ([, member = '']) => member)
        return read.some((each) => all.has(each)) ? [found[at]] : []
      }),
    setAt: () => [],
  }
}

// `return {`, `return &shop.Order{`, but not a dictionary in Python, whose keys are read as strings
const RETURNS_KEYS = /^\s*return\s+(?:&?[\w.]+)?\{\s*$/

/** Returns the members of the objects that a function returns. Its other lines belong to no member. */
function resultOf(lines: readonly string[], body: Body): Members {
  const found = keysReturned(lines, body)
  if (found.size === 0) return NONE
  return {
    of: 'result',
    names: new Set(found.values()),
    at: (line) => found.get(line),
    dependingOn: same,
    setAt: () => [],
  }
}

/** Returns the keys of the objects that a function returns, by line. */
function keysReturned(lines: readonly string[], body: Body): ReadonlyMap<number, string> {
  const level = indentOf(lines[body.line - 1] ?? '')
  /** Whether a line is in a function within this one. */
  const isInner = (line: number) => {
    let least = indentOf(lines[line - 1]!)
    for (let at = line - 1; at > body.line; at--) {
      const [text, indent] = [lines[at - 1]!, indentOf(lines[at - 1]!)]
      if (indent <= level || indent >= least) continue
      if (/=>|\bfunc(?:tion)?\b/.test(text)) return true
      least = indent
    }
    return false
  }
  const found = new Map<number, string>()
  for (let line = body.line + 1; line < body.end; line++) {
    const text = lines[line - 1]!
    if (!RETURNS_KEYS.test(text) || isInner(line)) continue
    const end = endOfBody(lines, line) - 1
    for (const [at, key] of readKeys(lines.slice(line, end - 1)).entries())
      if (key !== undefined) found.set(line + 1 + at, key)
    line = end
  }
  return found
}

const indentOf = (text: string) => text.search(/\S/)

/** Returns the smallest indentation. The head of a class may end on a later line: `> {`. */
const levelOf = (inner: readonly string[]): number =>
  inner.reduce((least, text) => (/^\s+\S/.test(text) ? Math.min(least, indentOf(text)) : least), Infinity)

const LISTED_CONSTANT = /^\s*(\w+)\s*,/
// `) = range(5)`
const END_OF_LIST = /^\s*\)\s*=\s*(range\(\d+\)\s*$)?/

/** Adds the constants of a Python class that are declared in a list: `(OPEN, PAID) = range(2)`, on several lines. */
function withListed(members: readonly (string | undefined)[], inner: readonly string[]): (string | undefined)[] {
  const found = [...members]
  for (const [end, text] of inner.entries()) {
    const [isEnd, isRange] = END_OF_LIST.exec(text) ?? []
    if (!isEnd) continue
    const start = inner.findLastIndex(
      (each, at) => at < end && each.trim() === '(' && indentOf(each) === indentOf(text),
    )
    if (start === -1) continue
    const names = inner.slice(start + 1, end).map((each) => LISTED_CONSTANT.exec(each)?.[1] ?? [])
    const from = (at: number) => names.slice(at).flat().join(' ') || undefined
    for (let at = start + 1; at < end; at++) found[at] = from(at - start - 1)
    found[end] = isRange ? names.flat().at(-1) : from(0)
  }
  return found
}

const OPENS = /:\s*\{\s*$/
// Also `state: () => ({`
const OPENS_PART = /:\s*(?:\(\)\s*=>\s*\(\s*)?\{\s*$/
const OPENS_VALUE = /=\s*(?:reactive\()?\{\s*$/

/** Returns the key to which each line of an object belongs, with those of the objects around it: `rates.vat`. */
const readKeys = (inner: readonly string[]): (string | undefined)[] =>
  withInnerKeys(readMembers(inner, MEMBER), inner, OPENS)

/** Adds the keys of the objects that begin on lines like `opens`. */
function withInnerKeys(members: readonly (string | undefined)[], inner: readonly string[], opens: RegExp) {
  const found = [...members]
  for (let start = 0, end = 0; start < found.length; start = end) {
    const key = found[start]
    end = start + 1
    while (end < found.length && found[end] === key) end++
    if (key === undefined || !opens.test(inner[start]!) || !CLOSES.test(inner[end - 1]!)) continue
    const within = readKeys(inner.slice(start + 1, end - 1))
    for (const [at, each] of within.entries()) if (each !== undefined) found[start + 1 + at] = `${key}.${each}`
  }
  return found
}

/** Whether code that reads one of these keys depends on the other: `rates` and `rates.vat`. */
export const overlap = (key: string, other: string): boolean =>
  `${key}.`.startsWith(`${other}.`) || `${other}.`.startsWith(`${key}.`)

/** Returns the member to which each line between the first and the last one of a declaration belongs. */
function readMembers(inner: readonly string[], form: RegExp): (string | undefined)[] {
  const level = levelOf(inner)
  const found: (string | undefined)[] = []
  let member: string | undefined
  let decorators: number | undefined
  let isText = false
  for (const [at, text] of inner.entries()) {
    // A string below a member describes it.
    const isDescription = isText || DESCRIPTION.test(text)
    if (text.split('"""').length % 2 === 0) isText = !isText
    if (indentOf(text) === level && !CLOSES.test(text) && !COMMENT_LINE.test(text) && !isDescription) {
      if (isDecorator(text)) decorators ??= at
      else {
        member = form.exec(text)?.slice(1).find(Boolean)
        found.fill(member, decorators ?? at)
        decorators = undefined
      }
    }
    found.push(member)
  }
  return found
}
