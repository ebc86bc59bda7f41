import { keeping, once } from '../../../common/once.ts'
import type { FunctionRef } from '../../packs/contract.ts'
import { memberName } from '../../packs/shared/member-name.ts'
import { bareCode } from '../calls/bare-code.ts'
import { type CalledName, calledNames, functionCode } from '../calls/called-names.ts'
import { isDecorator } from '../calls/changed-functions.ts'
import { classAround, classesOf, methodsIn } from '../calls/classes.ts'
import { callsIn, functionKey, localCalls, type Reach, reachOf } from '../calls/links.ts'
import { type MethodRef, namesOf } from '../calls/names.ts'
import type { ServiceRegistry } from '../effects/services.ts'
import { functionsAt, type Run } from '../reading/run.ts'
import { type Body, bodiesOf } from '../text/bodies.ts'
import type { Option } from '../text/token-ranges.ts'
import { definitionIn } from './handlers.ts'
import { passesOption } from './passed-options.ts'

/** Finds the calls of single functions, and reads each function only once. */
export interface FunctionCalls {
  reachAt(path: string): Reach
  /** Returns the functions of other files that a function calls. */
  of(ref: FunctionRef): readonly MethodRef[]
  /**
   * Returns the functions of the same file that call a function, directly or indirectly. For a method, `owners` are the
   * classes that it may belong to. With `options`, only callers that may pass one of them count.
   */
  callersOf(ref: FunctionRef, owners: readonly string[], options?: readonly Option[]): MethodRef[]
  /** Returns the first wanted function that `refs` call, directly or through other functions of their own files. */
  behind(
    refs: readonly FunctionRef[],
    isWanted: (ref: MethodRef) => boolean,
    isFollowed: (ref: MethodRef) => boolean,
  ): MethodRef | undefined
}

const OWN = /^(?:self|cls|this)$/
// A framework calls these methods of a view. In other code, they usually belong to a dictionary, a query or a client.
const VERB = /^(?:get|post|put|patch|delete)$/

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
  const calls = new Map<string, { own: () => FunctionRef[]; others: () => MethodRef[] }>()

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

  const classesAt = keeping((path) => findings.once(() => classesOf(run.textOf(path).split('\n'))))

  function findCallers(
    { file, fn: changed }: FunctionRef,
    owners: readonly string[],
    options: readonly Option[] | undefined,
  ): MethodRef[] {
    const mentioning = mentions(file)()
    const lines = once(() => run.textOf(file).split('\n'))
    const leavesOut = (name: string) =>
      !!options &&
      bodiesAt(file)
        .bodies.filter((body) => body.name === name)
        .every(
          ({ line, end }) =>
            !passesOption(
              file,
              lines()
                .slice(line, end - 1)
                .join('\n'),
              changed,
              options,
            ),
        )
    const found = new Map<string, { fn: string; owners: readonly string[] }>([[changed, { fn: changed, owners }]])
    for (const { fn, owners } of found.values())
      for (const name of mentioning.get(memberName(fn)) ?? []) {
        if (found.has(name) || (fn === changed && leavesOut(name))) continue
        const calls = callsOf({ file, fn: name }).own()
        if (owners.length === 0 && calls.some((called) => called.fn === fn)) found.set(name, { fn: name, owners: [] })
        const callers = owners.length > 0 ? callingMethod(file, name, fn, owners) : []
        if (callers.length > 0) found.set(name, { fn: name, owners: callers.flatMap((owner) => owner ?? []) })
      }
    found.delete(changed)
    return Array.from(found.values(), ({ fn, owners }) =>
      owners.length > 0 ? owners.map((owner) => ({ file, fn, owner })) : { file, fn },
    ).flat()
  }

  /** Returns the classes of the functions called `name` that call a method of one of `owners`; undefined without one. */
  function callingMethod(file: string, name: string, method: string, owners: readonly string[]) {
    const { lines, bodies } = bodiesAt(file)
    const classes = classesAt(file)()
    return bodies.flatMap((body) => {
      if (body.name !== name) return []
      const own = classAround(classes, body.line)
      const isMeant = (call: CalledName) => {
        if (call.name !== method || call.owners.length === 0) return false
        const [first = '', ...rest] = call.owners
        const chain = rest.length === 0 && OWN.test(first) && own ? [own] : call.owners
        const meant = names.meant(file, [...chain, method], body.end)
        // An unknown object of the class is hardly an instance of the class itself: `this.db.orders().update()`
        if (!meant && (VERB.test(method) || (OWN.test(chain[0]!) && chain.length > 1))) return false
        // The class of a variable is often unknown. Then only a method whose name is unique can be meant.
        return meant?.owner ? owners.includes(meant.owner) : owners.length === methodsCalled(file, method).length
      }
      return calledNames(functionCode(lines, body)).some(isMeant) ? [own] : []
    })
  }

  const methodsCalled = (file: string, method: string) => run.known(file, methodsIn).filter(([name]) => name === method)

  return {
    reachAt,
    of: (ref) => callsOf(ref).others(),
    callersOf: (ref, owners, options) =>
      findings.keep(`callers ${functionKey(ref)} ${owners} ${options && JSON.stringify(options)}`, () => {
        names.see(ref.file)
        return findCallers(ref, owners, options)
      }),
    behind(refs, isWanted, isFollowed) {
      const queue = new Map(refs.map((ref) => [functionKey(ref), ref]))
      for (const ref of queue.values()) {
        const { own, others } = callsOf(ref)
        const wanted = others().find(isWanted) ?? own().find(isWanted)
        if (wanted) return wanted
        for (const called of own().filter(isFollowed))
          if (!queue.has(functionKey(called))) queue.set(functionKey(called), called)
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
