import { runInNewContext } from 'node:vm'
import { setV8Flag } from './v8-flags.ts'

let collect: (() => void) | undefined

/** Forces a garbage collection, except in Electron. On its own, V8 lets unused memory grow to several times the live data. */
export function collectGarbage(): void {
  if (!collect && setV8Flag('--expose-gc')) collect = runInNewContext('globalThis.gc') as typeof collect
  if (!collect) return
  // Otherwise, V8 returns only a small part of the memory between live data.
  setV8Flag('--compact-on-every-full-gc')
  collect()
  setV8Flag('--no-compact-on-every-full-gc')
}
