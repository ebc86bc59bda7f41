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

/** The process that started another one, where the system tells without asking a program. */
export function parentOf(pid: number): number | undefined {
  try {
    // The name stands in brackets before it, and may hold anything.
    const [, parent] = /^.*\) \S (\d+)/s.exec(readFileSync(`/proc/${pid}/stat`, 'utf8')) ?? []
    return Number(parent) || undefined
  } catch {
    return undefined
  }
}
