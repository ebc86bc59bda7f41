interface Job<Rest> {
  done: Promise<void>
  next?: { done: Promise<void>; rest: Rest }
}

/**
 * Returns a function that runs `run` at most once at a time for each id. Calls during a run are combined into a single run
 * after it. `join` merges their arguments; by default, the first call wins.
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

/** For `join`: merges options so that each one that any caller has set is on. */
export function joinWishes<Wishes extends object>([first]: [Wishes], [more]: [Wishes]): [Wishes] {
  const wished = [first, more].flatMap((wishes) => Object.entries(wishes).filter(([, on]) => on))
  return [Object.fromEntries(wished) as Wishes]
}
