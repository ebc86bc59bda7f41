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
