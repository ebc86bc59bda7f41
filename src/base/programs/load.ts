import { cpus, loadavg } from 'node:os'

/** How busy the machine was in the last minute: 1 when each processor had just enough to do. */
export function loadPerProcessor(): number {
  return loadavg()[0]! / Math.max(1, cpus().length)
}
