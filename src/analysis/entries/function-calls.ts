import type { FunctionRef } from '../../packs/contract.ts'
import { codeOf, shortName } from '../calls/called-names.ts'
import { bodiesOf, isDecorator } from '../calls/changed-functions.ts'
import { callsIn, functionKey, localCalls, type Reach, reachOf } from '../calls/links.ts'
import { namesOf } from '../calls/names.ts'
import type { ServiceRegistry } from '../effects/services.ts'
import { keeping, once } from '../reading/once.ts'
import { functionsAt, type Run } from '../reading/run.ts'
import { definitionIn } from './handlers.ts'

/** What single functions call; each is read once. */
export interface FunctionCalls {
  /** How a file reaches functions of others. */
  reachAt(path: string): Reach
  /** What a function calls in other files. */
  of(ref: FunctionRef): readonly FunctionRef[]
  /** The functions of its own file that call a function, themselves or through others there. */
  callersOf(ref: FunctionRef): FunctionRef[]
  /** The first wanted function that one of these calls through others of its own file. */
  behind(refs: readonly FunctionRef[], isWanted: (ref: FunctionRef) => boolean): FunctionRef | undefined
}

export function functionCalls(run: Run, registry: ServiceRegistry | null): FunctionCalls {
  const reachAt = keeping((path) => reachOf(path, run.textOf(path), run.workingFiles, registry, namesOf(run)))
  const bodiesAt = keeping((path) => {
    const lines = run.textOf(path).split('\n')
    return { lines, bodies: bodiesOf(lines, functionsAt(run, path)) }
  })
  const calls = new Map<string, { own: () => FunctionRef[]; others: () => FunctionRef[] }>()

  function callsOf(ref: FunctionRef) {
    const { file, fn } = ref
    const known = calls.get(functionKey(ref))
    if (known) return known
    const { lines, bodies } = bodiesAt(file)
    const body = once(() => {
      // A handler may be a class.
      const definition = bodies.find(({ name }) => name === fn) ?? definitionIn(run, ref)
      if (!definition) return undefined
      const { line, end } = definition
      let start = line
      while (isDecorator(lines[start - 2] ?? '')) start--
      const decorators = lines.slice(start - 1, line - 1)
      return { text: [...decorators, codeOf(lines, { name: fn, line, end })].join('\n'), end }
    })
    const near = () => bodies.filter(({ name }) => name !== fn)
    const found = {
      own: once(() => localCalls(near(), body()?.text ?? '', reachAt(file)).map((name) => ({ file, fn: name }))),
      others: once(() => callsIn(reachAt(file), body()?.text ?? '', body()?.end)),
    }
    calls.set(functionKey(ref), found)
    return found
  }

  return {
    reachAt,
    of: (ref) => callsOf(ref).others(),
    callersOf({ file, fn: changed }) {
      const { lines, bodies } = bodiesAt(file)
      const found = new Set([changed])
      for (const fn of found) {
        const at = lines.flatMap((line, index) => (line.includes(shortName(fn)) ? index + 1 : []))
        for (const { name, line, end } of bodies) {
          const mayCall = !found.has(name) && at.some((each) => each >= line && each < end)
          if (
            mayCall &&
            callsOf({ file, fn: name })
              .own()
              .some((called) => called.fn === fn)
          )
            found.add(name)
        }
      }
      found.delete(changed)
      return Array.from(found, (fn) => ({ file, fn }))
    },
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
