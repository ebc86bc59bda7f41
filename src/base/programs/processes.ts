import { readFileSync } from 'node:fs'
import { uptime } from 'node:os'

/** Whether there is a process with this id. */
export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    // Any other failure means that it runs, but isn't ours.
    return (error as NodeJS.ErrnoException).code !== 'ESRCH'
  }
}

/** Whether a process that was there at a time, in milliseconds, still is. Ids begin anew when the machine starts. */
export function isStillRunning(pid: number, since: number): boolean {
  return since > Date.now() - uptime() * 1000 && isRunning(pid)
}

/** The program of a process by its name, and the process that started it, where the system tells without asking a program. */
export function processInfo(pid: number): { name: string; parent: number } | undefined {
  try {
    const [, name = '', parent] = /^\d+ \((.*)\) \S (\d+)/s.exec(readFileSync(`/proc/${pid}/stat`, 'utf8')) ?? []
    return parent === undefined ? undefined : { name, parent: Number(parent) }
  } catch {
    return undefined
  }
}
