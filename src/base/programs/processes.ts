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

/** Like `isRunning`, but false for other users' processes. */
export function isOwnProcess(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

/** `since` is in milliseconds. */
export const isStillRunning = (pid: number, since: number): boolean => isSinceBoot(since) && isRunning(pid)

/** Process ids from before the machine has started belong to other processes now. `time` is in milliseconds. */
export const isSinceBoot = (time: number): boolean => time > Date.now() - uptime() * 1000

/** Returns undefined on systems without `/proc`. */
export function processInfo(pid: number): { name: string; parent: number } | undefined {
  try {
    const [, name = '', parent] = /^\d+ \((.*)\) \S (\d+)/s.exec(readFileSync(`/proc/${pid}/stat`, 'utf8')) ?? []
    return parent === undefined ? undefined : { name, parent: Number(parent) }
  } catch {
    return undefined
  }
}
