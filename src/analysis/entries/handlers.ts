import type { FunctionRef } from '../../../common/records/map.ts'
import { type FileList, quoted } from '../../packs/contract.ts'
import { languageOf, METHOD_HINTS } from '../../packs/registry.ts'
import { isDecorator } from '../calls/changed-functions.ts'
import { callsIn, reachOf } from '../calls/links.ts'
import type { Run } from '../reading/run.ts'

/** The function that a route table means by a handler's name. */
export function handlerOf(file: string, content: string, handler: string, files: FileList): FunctionRef | undefined {
  const reader = languageOf(file)
  if (reader.definitionOf) return reader.definitionOf(file, content, handler, files)
  const parts = handler.replace(/\.as_view\(.*\)$/s, '').split('.')
  const [first = '', last = first] = [parts[0], parts.at(-1)]
  const named = parts.length === 1 ? reader.namedImports(file, content, files).get(first) : undefined
  if (named) return named
  const from = reader.importedFrom(file, content, first, files)
  if (from) return { file: from, fn: last }
  const own = [...reader.functions(content), ...reader.declarations(content)].some(({ name }) => name === first)
  return own ? { file, fn: first } : undefined
}

/** Where a handler is defined, and the lines of its body. */
interface Definition {
  /** By its index. */
  at: number
  /** The index after its last line. */
  end: number
  lines: readonly string[]
}

/** The HTTP methods that a handler's decorators allow; none when they don't say. */
export function handlerMethods(run: Pick<Run, 'textOf'>, handler: FunctionRef): string[] {
  const { at, lines } = definitionIn(run.textOf(handler.file), handler.fn) ?? { at: 0, lines: [] }
  let start = at
  while (isDecorator(lines[start - 1] ?? '')) start--
  const decorators = lines.slice(start, at)
  for (const hint of METHOD_HINTS) {
    const methods = hint(decorators)
    if (methods.length > 0) return methods
  }
  return []
}

/** What a handler's body calls. */
export function handlerCalls(run: Pick<Run, 'textOf' | 'workingFiles'>, { file, fn }: FunctionRef): FunctionRef[] {
  const content = run.textOf(file)
  const definition = definitionIn(content, fn)
  if (!definition) return []
  const { at, end, lines } = definition
  return callsIn(reachOf(file, content, run.workingFiles, null), lines.slice(at + 1, end).join('\n'))
}

/** Whether the change added lines to a handler; `added` has the numbers of each reviewed file's added lines. */
export function handlerTouched(
  run: Pick<Run, 'textOf'>,
  { file, fn }: FunctionRef,
  added: ReadonlyMap<string, ReadonlySet<number>>,
): boolean {
  const numbers = added.get(file)
  const definition = numbers?.size ? definitionIn(run.textOf(file), fn) : undefined
  return !!definition && [...numbers!].some((line) => line > definition.at && line <= definition.end)
}

function definitionIn(text: string, fn: string): Definition | undefined {
  const lines = text.split('\n')
  const definition = definingLine(fn)
  const at = lines.findIndex((line) => definition.test(line))
  if (at === -1) return undefined
  const indent = indentOf(lines[at]!)
  let end = at + 1
  // Parameters may take several lines, and close where the function began.
  while (end < lines.length && (!lines[end]!.trim() || indentOf(lines[end]!) > indent || /^\s*\)/.test(lines[end]!)))
    end++
  return { at, end, lines }
}

const indentOf = (line: string): number => line.search(/\S|$/)

/** Finds the line that defines a function, a class or, as `Type.Method`, a Go method. */
export function definingLine(name: string): RegExp {
  const [type, method] = name.split('.').map(quoted)
  const receiver = `\\(\\s*(?:\\w+\\s+)?\\*?${type}(?:\\[[^\\]]*\\])?\\s*\\)`
  if (method) return new RegExp(`^func\\s*${receiver}\\s*${method}(?![\\w$])`)
  const keywords = '(?:(?:async\\s+)?def|class|(?:export\\s+)?(?:async\\s+)?function|func(?:\\s*\\([^)]*\\))?)'
  return new RegExp(`^\\s*${keywords}\\s+${type}(?![\\w$])`)
}
