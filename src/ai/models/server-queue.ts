interface Waiting {
  isUrgent: boolean
  start(): void
}

// Waiting jobs by server. A busy server has an entry, even if it is empty.
const lines = new Map<string, Waiting[]>()

/** Runs one job at a time for each server, urgent ones first. In parallel, the last requests would time out. */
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
