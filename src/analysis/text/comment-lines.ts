// Which lines count as comments, for each who asks. They differ on purpose.

/** Stands above a function and belongs to it; in Rust-like code "#[" opens an attribute. */
export const COMMENT_LINE = /^\s*(?:\/\/|#(?!\[)|\/\*|\*|"""|''')/

/** Has no side effects, unless it stands in a SQL file. */
export const NO_EFFECT_LINE = /^\s*(?:\/\/|#|\*|--)/

/** Holds no code that the repository's habits are read from. */
export const NO_CODE_LINE = /^\s*(?:\/\/|#|\*)/

/** May stand in a file that only passes on what others export. */
export const BARREL_COMMENT_LINE = /^\s*(?:\/\/|\*|\/\*)/

/** Ties no code together, and changes none. */
export const WIRING_COMMENT_LINE = /^\s*(?:#|\/\/|\*|\/\*)/
