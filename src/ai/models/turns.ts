interface Waiting {
  isUrgent: boolean
  start(): void
}

// By server. A server is in here while it works.
const lines = new Map<string, Waiting[]>()

/**
 * Runs a job when the server is free: one on the person's own machine works off requests one by one, and those that came last
 * would only wait until they time out. Urgent ones go first.
 */
export async function queueForServer<T>(server: string, isUrgent: boolean, job: () => Promise<T>): Promise<T> {
  const line = lines.get(server)
  if (line) await new Promise<void>((start) => line.push({ isUrgent, start }))
  else lines.set(server, [])
  try {
    return await job()
  } finally {
    const waiting = lines.get(server)!
    const urgent = waiting.findIndex((each) => each.isUrgent)
    const [next] = waiting.splice(Math.max(urgent, 0), 1)
    if (next) next.start()
    else lines.delete(server)
  }
}
