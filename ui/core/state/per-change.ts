const renewals: (() => void)[] = []

/** Creates state that is reset when another change is opened. */
export function perChange<T extends object>(make: () => T): T {
  const record = make()
  renewals.push(() => Object.assign(record, make()))
  return record
}

export function forgetOpenChange(): void {
  for (const renew of renewals) renew()
}

/** The names of the previous and the new change of a worktree. */
export interface Replacement {
  before: string
  now: string
}

type ReplacedListener = (id: string, names: Replacement) => void

const replacements: ReplacedListener[] = []

/** Adds a listener for when a worktree contains a new change. Its id is the same as before. */
export function onReplaced(forget: ReplacedListener): void {
  replacements.push(forget)
}

export const changeReplaced: ReplacedListener = (id, names) => {
  for (const forget of replacements) forget(id, names)
}
