let count = 0

/**
 * Increases when rendered texts may have to change: a reference was resolved, a picture is missing or a code block was
 * opened.
 */
export function embedsVersion(): number {
  return count
}

export function noteEmbedsChanged(): void {
  count++
}
