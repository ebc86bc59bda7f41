// For files without an entry in `COMMENT_STYLES`.
const ANY_COMMENT = /^(?:\/\/|#|\/\*|\*|--)/

/** The start of comment lines, by file path. The first matching entry counts. */
export const COMMENT_STYLES: readonly (readonly [files: RegExp, comment: RegExp])[] = [
  [/\.(?:[cm]?[jt]sx?|go|rs|java|kts?|swift|c|cc|cpp|h|hpp|cs|scala|dart|php|css|scss|less)$/, /^(?:\/\/|\/\*|\*)/],
  [/\.(?:py|sh|bash|zsh|rb|ya?ml|toml|r|pl|graphql|gql|conf|ini)$|(?:^|\/)(?:Dockerfile|Makefile)$/, /^#/],
  [/\.sql$/, /^(?:--|\/\*|\*)/],
]

/** Whether a line is neither blank nor a comment. */
export function isCode(path: string, line: string): boolean {
  const [, comment = ANY_COMMENT] = COMMENT_STYLES.find(([files]) => files.test(path)) ?? []
  const text = line.trim()
  return text !== '' && !comment.test(text)
}
