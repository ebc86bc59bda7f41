let order: readonly string[] = []

/** Returns the ids of all listed changes, including folded ones, in the order last drawn. */
export function listOrder(): readonly string[] {
  return order
}

export function noteListOrder(ids: readonly string[]): void {
  order = ids
}
