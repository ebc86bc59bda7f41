import type { Declared, EntryDefinition, FunctionRef } from '../../packs/contract.ts'
import { functionCode } from '../calls/called-names.ts'
import { decorated, isDecorator } from '../calls/changed-functions.ts'
import { callsIn, localCalls, type Reach } from '../calls/links.ts'
import { endOfBody } from '../text/bodies.ts'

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

/** Returns the function below the decorator that declares an entry point. */
function ownFunction({ lines, fns }: Code, line: number): Declared | undefined {
  if (!isDecorator(lines[line - 1] ?? '')) return undefined
  let at = line
  while (isDecorator(lines[at - 1] ?? '')) at = endOfBody(lines, at)
  return fns.find((fn) => fn.line === at) ?? decorated(fns, line)
}

// `export { GET, POST }` declares these entry points, but calls nothing.
const EXPORTED = /^\s*export\s*\{[^{}]*\}/gm

export function bodyCalls(
  file: DeclaringFile,
  definition: EntryDefinition,
  reach: Reach,
): [own: FunctionRef[], others: FunctionRef[]] {
  const { path, lines, fns } = file
  const end = bodyEnd(file, definition)
  const start = definition.wholeFile ? 1 : definition.line
  const own = ownFunction(file, definition.line)
  // Leave out the function's own name: it would look like a call of the same method in another class.
  const code = own
    ? [...lines.slice(start - 1, own.line - 1), functionCode(lines, { ...own, end })].join('\n')
    : lines.slice(start - 1, end - 1).join('\n')
  const body = code.replace(EXPORTED, '')
  const outside = fns.filter((fn) => fn !== own && (fn.line < start || fn.line >= end))
  return [localCalls(outside, body, reach).map((fn) => ({ file: path, fn })), callsIn(reach, body, end)]
}
