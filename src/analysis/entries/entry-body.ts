import { addTo } from '../../../common/group-by.ts'
import { oncePer } from '../../../common/once.ts'
import type { Declared, EntryDefinition, FunctionRef } from '../../packs/contract.ts'
import { withoutName } from '../calls/called-names.ts'
import { decorated, isDecorator } from '../calls/changed-functions.ts'
import { classesOf } from '../calls/classes.ts'
import { callsIn, localCalls, type Reach } from '../calls/links.ts'
import { bodiesAround, endOfBody, startWithDecorators } from '../text/bodies.ts'

export interface DeclaringFile {
  path: string
  lines: readonly string[]
  fns: readonly Declared[]
  definitions: readonly EntryDefinition[]
}

/** Returns the line after a definition's body, which excludes code such as starting the server below the last route. */
export function bodyEnd({ lines, fns, definitions }: DeclaringFile, { line, end, wholeFile }: EntryDefinition): number {
  if (wholeFile) return lines.length + 1
  const next = definitions.find((other) => other.line > line)?.line ?? lines.length + 1
  let last = endOfBody(lines, (ownFunction({ lines, fns }, line) ?? { line }).line) - 1
  while (last > line && !lines[last - 1]?.trim()) last--
  return Math.min(end ?? next, last + 1)
}

type Code = Pick<DeclaringFile, 'lines' | 'fns'>

/** Returns the parts of a file above a definition that apply to it: other decorators of its function and of its class. */
export function decoratorsAbove({ lines, fns }: Code, { line }: EntryDefinition): [start: number, end: number][] {
  const own = ownFunction({ lines, fns }, line)
  const around = own && bodiesAround(classesOf(lines))(own.line).findLast((each) => each.line < own.line)
  return [
    ...(own ? [[startWithDecorators(lines, own.line), line] as [number, number]] : []),
    ...(around ? [[startWithDecorators(lines, around.line), around.line] as [number, number]] : []),
  ]
}

/** Returns the function below the decorator that declares an entry point. */
function ownFunction({ lines, fns }: Code, line: number): Declared | undefined {
  if (!isDecorator(lines[line - 1] ?? '')) return undefined
  let at = line
  while (isDecorator(lines[at - 1] ?? '')) at = endOfBody(lines, at)
  return fns.find((fn) => fn.line === at) ?? decorated(fns, line)
}

// `export { GET, POST }` declares these entry points, but calls nothing.
const EXPORTED = /^\s*export\s*\{[^{}]*\}/gm

// Unlike a method, these functions hide others with the same name.
const IN_SCOPE = /^\s+(?:const|let|var|(?:async\s+)?function)\s/

const linesByName = oncePer((fns: readonly Declared[]) => {
  const found = new Map<string, number[]>()
  for (const { name, line } of fns) addTo(found, name, line)
  return found
})

export function bodyCalls(
  file: DeclaringFile,
  definition: EntryDefinition,
  reach: Reach,
): [own: FunctionRef[], others: FunctionRef[]] {
  const { path, lines, fns } = file
  const end = bodyEnd(file, definition)
  const start = definition.wholeFile ? 1 : definition.line
  // Leave out the names of its functions: they would look like calls of methods in other classes and routes.
  const inner = new Map(fns.flatMap((fn) => (start <= fn.line && fn.line < end ? [[fn.line, fn.name]] : [])))
  const code = lines.slice(start - 1, end - 1).map((text, at) => {
    const name = inner.get(start + at)
    return name ? withoutName(text, name) : text
  })
  const above = definition.wholeFile ? [] : decoratorsAbove(file, definition)
  const decorators = above.flatMap(([from, to]) => lines.slice(from - 1, to - 1))
  const body = [...decorators, ...code].join('\n').replace(EXPORTED, '')
  const hidden = new Set(Array.from(inner, ([line, name]) => (IN_SCOPE.test(lines[line - 1] ?? '') ? name : '')))
  const isOutside = (name: string) =>
    !hidden.has(name) &&
    linesByName(fns)
      .get(name)!
      .some((line) => line < start || line >= end)
  const own = localCalls(fns, body, reach).filter(isOutside)
  return [own.map((fn) => ({ file: path, fn })), callsIn(reach, body, end)]
}
