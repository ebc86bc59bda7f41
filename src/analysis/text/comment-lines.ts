// Patterns for comment lines. They differ on purpose, because each use has its own exceptions.

/** Comments in general. "#[" isn't one, because it starts an attribute in Rust-like code. */
export const COMMENT_LINE = /^\s*(?:\/\/|#(?!\[)|\/\*|\*|"""|''')/

/**
 * The same without Python's documentation and arguments, such as `**options`: a string may be one, too. Decorators like
 * `@ApiOperation({ summary: 'Lists all orders' })` only describe an API.
 */
export const COMMENT_ONLY_LINE =
  /^\s*(?:\/\/|#(?!\[)|\/\*|\*(?!\*?[\w([{])|@(?:Api(?:BearerAuth|Operation|Param|Property(?:Optional)?|Query|\w*Response|(?:Use)?Tags)|Example|[Ss]ummary)(?:<[^()]*>)?\(.*\)$)/

/** Lines without side effects, except in SQL files. */
export const NO_EFFECT_LINE = /^\s*(?:\/\/|#|\/?\*|--)/

/** Lines that don't count for the repository's habits. */
export const NO_CODE_LINE = /^\s*(?:\/\/|#|\*)/

/** Lines that a barrel file may contain besides its exports. */
export const BARREL_COMMENT_LINE = /^\s*(?:\/\/|\*|\/\*)/

/** Lines that count as wiring, because they change no code. */
export const WIRING_COMMENT_LINE = /^\s*(?:#|\/\/|\*|\/\*)/

/** All lines of a text that only contain a comment. In JavaScript, "#" may start the name of a private method. */
export const COMMENT_LINES = /^[ \t]*(?:\/[/*]|[*#](?!\S)).*/gm
