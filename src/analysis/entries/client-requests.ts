import type { FunctionRef } from '../../packs/contract.ts'
import { functionKey } from '../calls/links.ts'
import { namesOf } from '../calls/names.ts'
import { namesIn } from '../calls/names-in-file.ts'
import { functionsAt, type Run } from '../reading/run.ts'
import { bodiesOf } from '../text/bodies.ts'
import { isScript } from '../text/source-files.ts'
import { type ClientRequest, constantIn, requestsIn } from './requests.ts'

/** A method of a class. */
export interface ClientMethod {
  name: string
  owner: string
}

/** `by` is set if a base class sends the request, with a path that a class of this file provides. */
export interface ResolvedRequest extends ClientRequest {
  by?: ClientMethod
}

const NAME = /\|([^|]+)\|/g
const OWN = /^this\./

/** Returns the requests that the code of a file sends, with the paths from other files. */
export function requestsOf(run: Run, path: string): ResolvedRequest[] {
  if (!isScript(path)) return []
  const own = run.known(path, requestsIn).flatMap((request): ResolvedRequest[] => {
    if (!request.address.includes('|')) return [request]
    const address = request.address.replace(NAME, (all, name: string) => importedConstant(run, path, name) ?? all)
    return [{ ...request, address }]
  })
  return [...own, ...inheritedRequests(run, path)]
}

/** Evaluates `ROUTES.orders` if another file declares it. */
function importedConstant(run: Run, path: string, name: string): string | undefined {
  if (OWN.test(name)) return undefined
  const names = namesOf(run)
  names.see(path)
  const [first = '', ...rest] = name.split('.')
  const from = names.importedBy(path).get(first)
  const home = from && (names.origin(from) ?? from)
  return home && constantIn(run.textOf(home.file), [home.fn, ...rest])?.address
}

const HEIR = /\bclass\s+([\w$]+)(?:<[^{}()]{0,500}>)?\s+extends\s+([\w$.]+)/g
const MOST_CLASSES = 6

/** Returns the requests of base classes whose paths are members of the file's own classes. */
function inheritedRequests(run: Run, path: string): ResolvedRequest[] {
  const text = run.textOf(path)
  namesOf(run).see(path)
  return [...text.matchAll(HEIR)].flatMap(([, owner = '', base = '']) => {
    return basesOf(run, { file: path, fn: owner }, base).flatMap(({ file }) => {
      const lines = run.textOf(file).split('\n')
      const bodies = bodiesOf(lines, functionsAt(run, file))
      return run.known(file, requestsIn).flatMap((request): ResolvedRequest[] => {
        const name = bodies.findLast(({ line, end }) => line <= request.line && request.line < end)?.name
        const missing = [...request.address.matchAll(NAME)].find(([, member = '']) => OWN.test(member))?.[1]
        const value = name && missing ? constantIn(text, missing.split('.')) : undefined
        if (!name || !value) return []
        const address = request.address.replace(`|${missing}|`, value.address)
        return [{ ...request, address, line: value.line, by: { name, owner } }]
      })
    })
  })
}

/** Returns the classes that a class extends, nearest first. */
function basesOf(run: Run, { file, fn }: FunctionRef, base: string): FunctionRef[] {
  const names = namesOf(run)
  const found = new Map<string, FunctionRef>()
  const add = (from: string, type: string) => {
    const ref = names.meant(from, [type])
    if (ref && found.size < MOST_CLASSES && functionKey(ref) !== functionKey({ file, fn }))
      found.set(functionKey(ref), ref)
  }
  add(file, base)
  for (const ref of found.values())
    for (const [name, type] of run.known(ref.file, namesIn).types) if (name === ref.fn) add(ref.file, type)
  return [...found.values()]
}
