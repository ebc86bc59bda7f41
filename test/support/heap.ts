import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'

/** Returns the size of the live data, in megabytes. */
export function heapMb(): number {
  setFlagsFromString('--expose-gc')
  const collect = runInNewContext('globalThis.gc') as () => void
  collect()
  return process.memoryUsage().heapUsed / 2 ** 20
}
