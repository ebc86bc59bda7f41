const renewals: (() => void)[] = []

/** A record of what belongs to the open change alone. It begins anew when another change opens. */
export function perChange<T extends object>(make: () => T): T {
  const record = make()
  renewals.push(() => Object.assign(record, make()))
  return record
}

/** Another change opens. */
export function forgetOpenChange(): void {
  for (const renew of renewals) renew()
}

const replacements: ((id: string) => void)[] = []

/** Has `forget` called when a folder gets another change: that has the same id as the one before. */
export function onReplaced(forget: (id: string) => void): void {
  replacements.push(forget)
}

/** A change's folder has another one by now. */
export function changeReplaced(id: string): void {
  for (const forget of replacements) forget(id)
}
