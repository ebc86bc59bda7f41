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
