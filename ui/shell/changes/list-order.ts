let order: readonly string[] = []

/** The ids of all listed changes, folded ones too, as the list had them when it was last drawn. */
export function listOrder(): readonly string[] {
  return order
}

export function noteListOrder(ids: readonly string[]): void {
  order = ids
}
