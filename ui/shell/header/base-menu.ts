/** Offers what the open change could be compared with, under the given element. */
export async function openBaseMenu(_anchor: Element): Promise<void> {}
