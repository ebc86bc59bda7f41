import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'

let collect: (() => void) | undefined

/** Forces a garbage collection. On its own, V8 lets unused memory grow to several times the live data. */
export function collectGarbage(): void {
  // Electron crashes when V8 flags are set at run time.
  if ('electron' in process.versions) return
  if (!collect) {
    setFlagsFromString('--expose-gc')
    collect = runInNewContext('globalThis.gc') as typeof collect
  }
  collect?.()
}
