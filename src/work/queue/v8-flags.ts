import { setFlagsFromString } from 'node:v8'

/** Returns false in Electron, which crashes when V8 flags are set at run time. */
export function setV8Flag(flag: string): boolean {
  if ('electron' in process.versions) return false
  setFlagsFromString(flag)
  return true
}

/**
 * Makes V8 run functions about nine times as often before it optimizes them. Otherwise, it optimizes many that a first
 * analysis hardly needs again, which takes a sixth of the processor time.
 */
export const optimizeLater = (): boolean => setV8Flag('--interrupt-budget=1200000')

/**
 * Makes V8 collect garbage once the heap has doubled. With much memory, it would wait until the heap is four times as
 * large.
 */
export const collectEarlier = (): boolean => setV8Flag('--heap-growing-percent=100')
