import { readFileSync } from 'node:fs'
import { uptime } from 'node:os'

export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    // Any other error means that the process belongs to another user.
    return (error as NodeJS.ErrnoException).code !== 'ESRCH'
  }
}

/** `since` is in milliseconds. Process ids are reused after the machine restarts. */
export function isStillRunning(pid: number, since: number): boolean {
  return since > Date.now() - uptime() * 1000 && isRunning(pid)
}

/** Returns undefined on systems without `/proc`. */
export function processInfo(pid: number): { name: string; parent: number } | undefined {
  try {
    const [, name = '', parent] = /^\d+ \((.*)\) \S (\d+)/s.exec(readFileSync(`/proc/${pid}/stat`, 'utf8')) ?? []
    return parent === undefined ? undefined : { name, parent: Number(parent) }
  } catch {
    return undefined
  }
}
