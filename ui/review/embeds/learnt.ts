let count = 0

/** Counts what the page has learnt that shows in texts: files behind places, pictures that are gone, blocks that are open. */
export function learntSoFar(): number {
  return count
}

export function noteLearnt(): void {
  count++
}
