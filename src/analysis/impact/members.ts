import { keeping } from '../../../common/once.ts'
import { isDecorator } from '../calls/changed-functions.ts'
import type { Body } from '../text/bodies.ts'
import { COMMENT_LINE } from '../text/comment-lines.ts'

/** The members of an object, a type, an enum, or of the object that a function returns. */
export interface Members {
  /** A factory is a function that returns an object with its own variables, like `useOrders`. */
  of: 'object' | 'enum' | 'type' | 'factory'
  names: ReadonlySet<string>
  /** Returns the member to which a line belongs, also if it is above it like a decorator; undefined if it is unknown. */
  at(line: number): string | undefined
  /** Returns these members and those that depend on them; undefined if all may do. */
  dependingOn(members: readonly string[]): readonly string[] | undefined
}

const OBJECT = /(?:=|\bdefault)\s*\{\s*$/
// Also `type Order = {` and `type Order = Row & {`
const CLASS = /\b(?:class|enum|interface)\b.*[{<]\s*$|^(?:export\s+)?type\b[^=]*=[^{]*\{\s*$/
const PYTHON_CLASS = /^class\b.*:\s*$/
const ENUM = /\benum\b|\([^()]*(?:Enum|Choices)\b/
// `ITEMS = 5`, `name: str`, `name = models.CharField()`. Frameworks read the other ones: `permission_classes = [...]`
const CONSTANT =
  /^\s*(?:([A-Z][A-Z\d_]*)\s*(?::[^=]*)?=(?!=)|(\w+)\s*(?::(?!\s*ClassVar)|=\s*(?:\w+\.)*\w*(?:[Cc]olumn|Field|Key|relationship)\())/
const STRUCT = /\b(?:struct|interface)\s*\{\s*$/
// `Name string`, `Width, Height int`, `Find(id int) error`
const FIELD = /^\s*(\w+)(?:(?:\s*,\s*\w+)*\s+[\w*[(]|\()/
const MODIFIERS = '(?:(?:async|declare|get|override|private|protected|public|readonly|set|static)\\s+)*'
const MEMBER = new RegExp(`^\\s*${MODIFIERS}['"]?([\\w$]+)['"]?\\s*(?:[?!]?\\s*[:=,;(<]|$)`)
const DESCRIPTION = /^\s*(?:"""|"[^"]*"\s*$)/
const CLOSES = /^\s*[)\]}]/

const same = (members: readonly string[]) => members

const NONE: Members = { of: 'object', names: new Set(), at: () => undefined, dependingOn: same }

/** Returns a function that finds the members of a declaration or a function by its name. */
export const membersIn = (lines: readonly string[], declared: readonly Body[]): ((name: string) => Members) =>
  keeping((name) => {
    const body = declared.find((each) => each.name === name)
    const first = lines[(body?.line ?? 0) - 1] ?? ''
    const isStruct = STRUCT.test(first)
    const isPython = PYTHON_CLASS.test(first)
    const isClass = isStruct || isPython || CLASS.test(first)
    if (!body) return NONE
    if (!(isClass || OBJECT.test(first))) return returnedBy(lines, body) ?? NONE
    const found = isPython
      ? readMembers(lines.slice(body.line, body.end - 1), CONSTANT)
      : readMembers(lines.slice(body.line, body.end - 2), isStruct ? FIELD : MEMBER)
    return {
      of: !isClass ? 'object' : ENUM.test(first) ? 'enum' : 'type',
      names: new Set(found.flatMap((each) => each ?? [])),
      at: (line) => found[line - body.line - 1],
      dependingOn: same,
    }
  })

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
  const found = readMembers(inner.slice(0, last), DECLARES)
  const returned = inner.slice(last).map((text) => RETURNED.exec(text)?.[1])
  const members = [...found, undefined, ...returned.slice(1)]
  return {
    of: 'factory',
    names: new Set(members.flatMap((each) => each ?? [])),
    at: (line) => members[line - body.line - 1],
    dependingOn(changed) {
      const all = new Set(changed)
      // Each member is added once, and may be used above its declaration.
      for (let size = 0; size < all.size; ) {
        size = all.size
        for (const [at, text] of inner.entries()) {
          if (!text.match(/[\w$]+/g)?.some((word) => all.has(word)) || COMMENT_LINE.test(text)) continue
          const member = members[at]
          // The object may be written on a single line.
          if (member === undefined && at !== last) return undefined
          if (member !== undefined) all.add(member)
        }
      }
      return [...all]
    },
  }
}

const indentOf = (text: string) => text.search(/\S/)

/** Returns the smallest indentation. The head of a class may end on a later line: `> {`. */
const levelOf = (inner: readonly string[]): number =>
  inner.reduce((least, text) => (/^\s+\S/.test(text) ? Math.min(least, indentOf(text)) : least), Infinity)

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
