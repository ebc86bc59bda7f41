import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'

let collect: (() => void) | undefined

/** Gives back the memory of what nobody needs any more. V8 itself waits with that until it has used several times as much. */
export function giveBackMemory(): void {
  // The desktop app's V8 may take no more flags once it runs, and would end the program.
  if ('electron' in process.versions) return
  if (!collect) {
    setFlagsFromString('--expose-gc')
    collect = runInNewContext('globalThis.gc') as typeof collect
  }
  collect?.()
}
