interface Job<Rest> {
  done: Promise<void>
  next?: { done: Promise<void>; rest: Rest }
}

/**
 * Has one job run at a time for each id. However often it is asked for meanwhile, it runs only once more afterwards, and then
 * finds all that is new. `join` makes one wish of two that wait; without it the first one counts.
 */
export function oneAtATime<Rest extends unknown[]>(
  run: (id: string, ...rest: Rest) => Promise<void>,
  join = (first: Rest, _more: Rest) => first,
) {
  const jobs = new Map<string, Job<Rest>>()
  const ask = (id: string, ...rest: Rest): Promise<void> => {
    const job = jobs.get(id)
    if (job?.next) {
      job.next.rest = join(job.next.rest, rest)
      return job.next.done
    }
    if (job) {
      const done = job.done.catch(() => {}).then(() => ask(id, ...job.next!.rest))
      job.next = { done, rest }
      return done
    }
    const done = run(id, ...rest).finally(() => jobs.delete(id))
    jobs.set(id, { done })
    return done
  }
  return Object.assign(ask, { runs: (id: string) => jobs.has(id) })
}

/** For `oneAtATime`: has everything done that either of two callers wishes for. */
export function joinWishes<Wishes extends object>([first]: [Wishes], [more]: [Wishes]): [Wishes] {
  const wished = [first, more].flatMap((wishes) => Object.entries(wishes).filter(([, on]) => on))
  return [Object.fromEntries(wished) as Wishes]
}
