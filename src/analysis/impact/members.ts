import { keeping } from '../../../common/once.ts'
import { isDecorator } from '../calls/changed-functions.ts'
import type { Body } from '../text/bodies.ts'
import { COMMENT_LINE } from '../text/comment-lines.ts'

/** The members of an object, a class or an enum. */
export interface Members {
  /** Also set for enums. */
  isClass: boolean
  names: ReadonlySet<string>
  /** Returns the member to which a line belongs, also if it is above it like a decorator; undefined if it is unknown. */
  at(line: number): string | undefined
}

const OBJECT = /(?:=|\bdefault)\s*\{\s*$/
const CLASS = /\b(?:class|enum)\b.*[{<]\s*$/
const PYTHON_CLASS = /^class\b.*:\s*$/
// Code may also reach other members of a Python class through its instances and inherited methods.
const CONSTANT = /^\s*([A-Z][A-Z\d_]*)\s*(?::[^=]*)?=(?!=)/
const STRUCT = /\bstruct\s*\{\s*$/
// `Name string`, `Width, Height int`
const FIELD = /^\s*(\w+)(?:\s*,\s*\w+)*\s+[\w*[(]/
const MODIFIERS = '(?:(?:declare|override|private|protected|public|readonly|static)\\s+)*'
const MEMBER = new RegExp(`^\\s*${MODIFIERS}['"]?([\\w$]+)['"]?\\s*(?:[?!]?\\s*[:=,;]|$)`)
const DESCRIPTION = /^\s*(?:"""|"[^"]*"\s*$)/
const CLOSES = /^\s*[)\]}]/

const NONE: Members = { isClass: false, names: new Set(), at: () => undefined }

/** Returns a function that finds the members of a declaration by its name. */
export const membersIn = (lines: readonly string[], declared: readonly Body[]): ((name: string) => Members) =>
  keeping((name) => {
    const body = declared.find((each) => each.name === name)
    const first = lines[(body?.line ?? 0) - 1] ?? ''
    const isStruct = STRUCT.test(first)
    const isPython = PYTHON_CLASS.test(first)
    const isClass = isStruct || isPython || CLASS.test(first)
    if (!body || !(isClass || OBJECT.test(first))) return NONE
    const found = isPython
      ? readMembers(lines.slice(body.line, body.end - 1), CONSTANT)
      : readMembers(lines.slice(body.line, body.end - 2), isStruct ? FIELD : MEMBER)
    return { isClass, names: new Set(found.flatMap((each) => each ?? [])), at: (line) => found[line - body.line - 1] }
  })

/** Returns the member to which each line between the first and the last one of a declaration belongs. */
function readMembers(inner: readonly string[], form: RegExp): (string | undefined)[] {
  const indentOf = (text: string) => text.search(/\S/)
  // The head of a class may end on a later line: `> {`.
  const level = inner.reduce((least, text) => (/^\s+\S/.test(text) ? Math.min(least, indentOf(text)) : least), Infinity)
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
        member = form.exec(text)?.[1]
        found.fill(member, decorators ?? at)
        decorators = undefined
      }
    }
    found.push(member)
  }
  return found
}
