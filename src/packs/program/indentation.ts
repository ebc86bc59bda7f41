/**
 * Whether the line of `at` is indented further than that of `from`, as in formatted code that continues an expression.
 * Otherwise, the line above is still being written, and may end with a dot.
 */
export const isIndentedBelow = (text: string, from: number, at: number): boolean =>
  indentationAt(text, at) > indentationAt(text, from)

function indentationAt(text: string, at: number): number {
  const start = text.lastIndexOf('\n', at - 1) + 1
  let end = start
  while (text[end] === ' ' || text[end] === '\t') end++
  return end - start
}
