export const ARGUMENTS = String.raw`\((?:[^()]|\((?:[^()]|\([^()]*\))*\))*\)`
/** Chained calls, such as `.Use(auth)`. */
export const CHAIN = String.raw`(?:\.\w+${ARGUMENTS})*`

export const withoutComment = (line: string): string => line.replace(/\/\/.*/, '')
/** Removes the contents of strings, for counting brackets. */
export const bare = (line: string): string => withoutComment(line).replace(/`[^`]*`|"(?:\\.|[^"\\])*"/g, '""')
export const count = (text: string, character: string): number => text.split(character).length - 1
