import type { FunctionRef } from '../../../common/records/map.ts'
import { functionsOf } from '../../packs/registry.ts'
import { callsIn, functionKey, localCalls, type Reach, reachOf } from '../calls/links.ts'
import { namesOf } from '../calls/names.ts'
import type { ServiceRegistry } from '../effects/services.ts'
import type { Run } from '../reading/run.ts'
import { bodyOf } from './handlers.ts'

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
  const functionsAt = keeping((path) => functionsOf(path, run.textOf(path)))
  const calls = new Map<string, { own: FunctionRef[]; others: FunctionRef[] }>()

  function callsOf(ref: FunctionRef) {
    const key = functionKey(ref)
    const known = calls.get(key)
    if (known) return known
    const { file, fn } = ref
    const { body, end } = bodyOf(run, ref) ?? { body: '', end: 0 }
    const reach = reachAt(file)
    const near = functionsAt(file).filter(({ name }) => name !== fn)
    const found = {
      own: localCalls(near, body, reach).map((name) => ({ file, fn: name })),
      others: callsIn(reach, body, end),
    }
    calls.set(key, found)
    return found
  }

  return {
    reachAt,
    of: (ref) => callsOf(ref).others,
    callersOf(ref) {
      const all = functionsAt(ref.file).map(({ name }) => ({ file: ref.file, fn: name }))
      const found = new Set([ref.fn])
      for (const fn of found)
        for (const caller of all) if (callsOf(caller).own.some((called) => called.fn === fn)) found.add(caller.fn)
      return all.filter(({ fn }) => fn !== ref.fn && found.has(fn))
    },
    behind(refs, isWanted) {
      const queue = new Map(refs.map((ref) => [functionKey(ref), ref]))
      for (const ref of queue.values()) {
        const { own, others } = callsOf(ref)
        const wanted = others.find(isWanted)
        if (wanted) return wanted
        for (const called of own) if (!queue.has(functionKey(called))) queue.set(functionKey(called), called)
      }
      return undefined
    },
  }
}

function keeping<T>(find: (path: string) => T): (path: string) => T {
  const known = new Map<string, T>()
  return (path) => {
    const found = known.get(path) ?? find(path)
    known.set(path, found)
    return found
  }
}
