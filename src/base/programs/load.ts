import { cpus, loadavg } from 'node:os'

/** At 1, all processors are busy. */
export function loadPerProcessor(): number {
  return loadavg()[0]! / Math.max(1, cpus().length)
}
