import type { FunctionRef } from '../../common/records/map.ts'
import type { FileList } from '../packs/contract.ts'
import type { Run } from './run.ts'

/** The function that a route table means by a handler's name. */
export function handlerOf(
  _file: string,
  _content: string,
  _handler: string,
  _files: FileList,
): FunctionRef | undefined {
  return undefined
}

/** The HTTP methods that a handler's decorators allow; none when they don't say. */
export function handlerMethods(_run: Run, _handler: FunctionRef): string[] {
  return []
}

/** What a handler's body calls. */
export function handlerCalls(_run: Run, _handler: FunctionRef): FunctionRef[] {
  return []
}

/** Whether the change added lines to a handler; `added` has the numbers of each reviewed file's added lines. */
export function handlerTouched(
  _run: Run,
  _handler: FunctionRef,
  _added: ReadonlyMap<string, ReadonlySet<number>>,
): boolean {
  return false
}

/** Whether a line defines a function, a class or, as `Type.Method`, a Go method. */
export function defines(_line: string, _name: string): boolean {
  return false
}
