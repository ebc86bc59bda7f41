// In files of a kind that the styles don't know.
const ANY_COMMENT = /^(?:\/\/|#|\/\*|\*|--)/

/** What a line that is only a comment begins with: the first row whose pattern fits the file's path counts. */
export const COMMENT_STYLES: readonly (readonly [files: RegExp, comment: RegExp])[] = [
  [/\.(?:[cm]?[jt]sx?|go|rs|java|kts?|swift|c|cc|cpp|h|hpp|cs|scala|dart|php|css|scss|less)$/, /^(?:\/\/|\/\*|\*)/],
  [/\.(?:py|sh|bash|zsh|rb|ya?ml|toml|r|pl|graphql|gql|conf|ini)$|(?:^|\/)(?:Dockerfile|Makefile)$/, /^#/],
  [/\.sql$/, /^(?:--|\/\*|\*)/],
]

/** Whether a line says something to the machine: a blank one or a comment doesn't. */
export function isCode(path: string, line: string): boolean {
  const [, comment = ANY_COMMENT] = COMMENT_STYLES.find(([files]) => files.test(path)) ?? []
  const text = line.trim()
  return text !== '' && !comment.test(text)
}
