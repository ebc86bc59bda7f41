/** A text without code that can't affect the routes of a program. */
export interface Outline {
  text: string
  /** For each line, its number in the whole text. */
  lines: readonly number[]
}
