interface Job {
  done: Promise<void>
  next?: Promise<void>
}

/**
 * Has one job run at a time for each id. However often more is asked for meanwhile, one more job runs after it: it finds
 * everything that was news.
 */
export function oneAtATime<Rest extends unknown[]>(run: (id: string, ...rest: Rest) => Promise<void>) {
  const jobs = new Map<string, Job>()
  const ask = (id: string, ...rest: Rest): Promise<void> => {
    const job = jobs.get(id)
    if (job) {
      job.next ??= job.done.catch(() => {}).then(() => ask(id, ...rest))
      return job.next
    }
    const done = run(id, ...rest).finally(() => jobs.delete(id))
    jobs.set(id, { done })
    return done
  }
  return Object.assign(ask, { runs: (id: string) => jobs.has(id) })
}
