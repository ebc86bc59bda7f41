import { type Declared, quoted } from '../../packs/contract.ts'
import { withoutImports } from '../calls/import-lines.ts'
import { type Body, bodiesOf } from '../text/bodies.ts'

const METHOD = /\b(?:Method)?(GET|POST|PUT|PATCH|DELETE|HEAD|OPTIONS)\b/gi
// `if request.method == "POST":`, `} else if (req.method === 'POST') {`, `if r.Method == http.MethodPost {`
const CONDITION = /\bif\b[\s(]*!?[\w.]*\bmethod\b(?:\(\))?\s*(?:===?|in)\s*(.*)$/i
const OTHERWISE = /^\s*(?:\}\s*)?(?:else|elif)\b/
// `case http.MethodPost, http.MethodPut:`
const CASE = /^\s*case\s+((?:(?:http\.)?(?:Method\w+|["'][A-Z]+["'])[\s,|]*)+):/
const OR = /\|\||\bor\b|\bnot\b|!/
const LEAVES = /^\s*(?:return|raise|throw)\b/
const AND = /&&|\band\b/
const CONSTANT = /^(?:const|let|var)\s+([\w$]+)/
const EXPORTED = /^\s*export\b/

const indentOf = (text: string): number => text.search(/\S|$/)

/** Returns the lines of a function that only run for other HTTP methods. `end` is exclusive. */
export function linesForOthers(
  lines: readonly string[],
  start: number,
  end: number,
  method: string,
): ReadonlySet<number> {
  const found = new Set<number>()
  if (!/^[A-Z]+$/.test(method) || method === 'ALL') return found
  /** Returns the line after the block that a line opens. */
  const endOfBlock = (opening: number) => {
    let line = opening + 1
    const indent = indentOf(lines[opening - 1]!)
    while (line < end && !(lines[line - 1]!.trim() && indentOf(lines[line - 1]!) <= indent)) line++
    return line
  }
  const leaveOut = (opening: number, next: number) => {
    for (let line = opening + 1; line < next; line++) found.add(line)
  }
  for (let line = start; line < end; line++) {
    const text = lines[line - 1]!
    if (found.has(line)) continue
    const condition = (CONDITION.exec(text) ?? CASE.exec(text))?.[1] ?? ''
    const methods = condition.match(METHOD)?.map((name) => name.replace(/^Method/, '').toUpperCase())
    if (!methods || OR.test(condition)) continue
    const last = endOfBlock(line)
    if (!methods.includes(method)) leaveOut(line, last)
    if (!methods.includes(method) || AND.test(condition)) continue
    let next = last
    for (; next < end && OTHERWISE.test(lines[next - 1]!); next = endOfBlock(next)) leaveOut(next, endOfBlock(next))
    // The rest of the outer block isn't reached after `return`.
    const indent = indentOf(text)
    const inner = lines.slice(line, last - 1).filter((each) => each.trim())
    const statement = inner.findLast((each) => indentOf(each) === indentOf(inner[0]!) && !/^\s*[)\]}]/.test(each))
    if (!statement || !LEAVES.test(statement) || CASE.test(text)) continue
    for (; next < end && (!lines[next - 1]!.trim() || indentOf(lines[next - 1]!) >= indent); next++) found.add(next)
  }
  return found
}

/** Returns the lines of a file that only matter for other HTTP methods, with the declarations and imports that only these need. */
export function linesOfFileForOthers(
  lines: readonly string[],
  fns: readonly Declared[],
  method: string,
): ReadonlySet<number> {
  const others = linesForOthers(lines, 1, lines.length + 1, method)
  if (others.size === 0) return others
  const left = withoutImports(lines.map((text, at) => (others.has(at + 1) ? '' : text)))
  const isUsed = (name: string, outside: Body) => {
    const word = new RegExp(`(?<![\\w$])${quoted(name)}(?![\\w$])`)
    return left.some((text, at) => (at + 1 < outside.line || at + 1 >= outside.end) && word.test(text))
  }
  const constants = lines.flatMap((text, at) => {
    const name = CONSTANT.exec(text)?.[1]
    return name ? { name, line: at + 1 } : []
  })
  const local = new Set(bodiesOf(lines, [...fns, ...constants]).filter(({ line }) => !EXPORTED.test(lines[line - 1]!)))
  for (let before = 0; before !== local.size; ) {
    before = local.size
    for (const body of local)
      if (!isUsed(body.name, body)) {
        local.delete(body)
        left.fill('', body.line - 1, body.end - 1)
      }
  }
  return new Set(lines.flatMap((text, at) => (text && !left[at] ? at + 1 : [])))
}
