/**
 * Returns the position after an indented block. `indent` is that of the statement that opens it, and `from` a position in
 * this statement. `bare` is that of `Code`, so its lines that begin with "~" or a quote belong to a string.
 */
export function endOfBlock(bare: string, indent: string, from: number): number {
  const next = new RegExp(`\\n(?!${indent}[ \\t])[ \\t]*(?=[^\\s)\\]}~'"])`, 'g')
  next.lastIndex = from
  return next.exec(bare)?.index ?? bare.length
}
