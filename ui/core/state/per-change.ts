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

const replacements: ((id: string) => void)[] = []

/** Adds a listener for when a worktree contains a new change. Its id is the same as before. */
export function onReplaced(forget: (id: string) => void): void {
  replacements.push(forget)
}

export function changeReplaced(id: string): void {
  for (const forget of replacements) forget(id)
}
