import { keeping } from '../../../common/once.ts'
import type { FunctionRef } from '../../packs/contract.ts'
import { memberName } from '../../packs/shared/member-name.ts'
import { bareCode } from '../calls/bare-code.ts'
import { functionCode } from '../calls/called-names.ts'
import { isDecorator } from '../calls/changed-functions.ts'
import { callsIn, functionKey, localCalls, type Reach, reachOf } from '../calls/links.ts'
import { namesOf } from '../calls/names.ts'
import type { ServiceRegistry } from '../effects/services.ts'
import { functionsAt, type Run } from '../reading/run.ts'
import { type Body, bodiesOf } from '../text/bodies.ts'
import { definitionIn } from './handlers.ts'

/** Finds the calls of single functions, and reads each function only once. */
export interface FunctionCalls {
  reachAt(path: string): Reach
  /** Returns the functions of other files that a function calls. */
  of(ref: FunctionRef): readonly FunctionRef[]
  /** Returns the functions of the same file that call a function, directly or indirectly. */
  callersOf(ref: FunctionRef): FunctionRef[]
  /** Returns the first wanted function that `refs` call, directly or through other functions of their own files. */
  behind(refs: readonly FunctionRef[], isWanted: (ref: FunctionRef) => boolean): FunctionRef | undefined
}

export function functionCalls(run: Run, registry: ServiceRegistry | null): FunctionCalls {
  const { findings } = run
  const names = namesOf(run)
  const seeRegistry = findings.source('services', () => registry?.id)
  const reaches = keeping((path) =>
    findings.once(() => {
      names.see(path)
      seeRegistry('')
      return reachOf(path, run.textOf(path), run.workingFiles, registry, names)
    }),
  )
  const reachAt = (path: string) => reaches(path)()
  const bodies = keeping((path) =>
    findings.once(() => {
      // A string may look like a call: "Call connect() first."
      const lines = bareCode(path, run.textOf(path)).split('\n')
      return { lines, bodies: bodiesOf(lines, functionsAt(run, path)) }
    }),
  )
  const bodiesAt = (path: string) => bodies(path)()
  const calls = new Map<string, { own: () => FunctionRef[]; others: () => FunctionRef[] }>()

  function callsOf(ref: FunctionRef) {
    const { file, fn } = ref
    const key = functionKey(ref)
    const before = calls.get(key)
    if (before) return before
    const body = findings.once(() => {
      const { lines, bodies } = bodiesAt(file)
      // A handler may be a class.
      const definition = bodies.find(({ name }) => name === fn) ?? definitionIn(run, ref)
      if (!definition) return undefined
      const { line, end } = definition
      let start = line
      while (isDecorator(lines[start - 2] ?? '')) start--
      const decorators = lines.slice(start - 1, line - 1)
      return { text: [...decorators, functionCode(lines, { name: fn, line, end })].join('\n'), end }
    })
    const own = () =>
      localCalls(bodiesAt(file).bodies, body()?.text ?? '', reachAt(file)).flatMap((name) =>
        name === fn ? [] : { file, fn: name },
      )
    const others = () => callsIn(reachAt(file), body()?.text ?? '', body()?.end)
    const found = {
      own: () => findings.keep(`own calls ${key}`, own),
      others: () => findings.keep(`other calls ${key}`, others),
    }
    calls.set(key, found)
    return found
  }

  const mentions = keeping((path) =>
    findings.once(() => {
      const { lines, bodies } = bodiesAt(path)
      return mentionsIn(lines, bodies)
    }),
  )

  function findCallers({ file, fn: changed }: FunctionRef): FunctionRef[] {
    const mentioning = mentions(file)()
    const found = new Set([changed])
    for (const fn of found)
      for (const name of mentioning.get(memberName(fn)) ?? []) {
        const calls = () => callsOf({ file, fn: name }).own()
        if (!found.has(name) && calls().some((called) => called.fn === fn)) found.add(name)
      }
    found.delete(changed)
    return Array.from(found, (fn) => ({ file, fn }))
  }

  return {
    reachAt,
    of: (ref) => callsOf(ref).others(),
    callersOf: (ref) => findings.keep(`callers ${functionKey(ref)}`, () => findCallers(ref)),
    behind(refs, isWanted) {
      const queue = new Map(refs.map((ref) => [functionKey(ref), ref]))
      for (const ref of queue.values()) {
        const { own, others } = callsOf(ref)
        const wanted = others().find(isWanted)
        if (wanted) return wanted
        for (const called of own()) if (!queue.has(functionKey(called))) queue.set(functionKey(called), called)
      }
      return undefined
    },
  }
}

/** By function name: the functions that contain this word. Only they can call it. */
function mentionsIn(lines: readonly string[], bodies: readonly Body[]): Map<string, Set<string>> {
  const mentioning = new Map(bodies.map(({ name }) => [memberName(name), new Set<string>()]))
  const words = lines.map((line) => line.match(/[\w$]+/g)?.filter((word) => mentioning.has(word)) ?? [])
  for (const { name, line, end } of bodies)
    for (const word of words.slice(line - 1, end - 1).flat()) mentioning.get(word)!.add(name)
  return mentioning
}
