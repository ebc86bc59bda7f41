// Paths of the files in which a variant competes with others.

const outside = (folders: string, names: string) => new RegExp(`^(?!(?:.*/)?(?:(?:${folders})/|(?:${names})))`, 'i')

/** Folders with helpers for tests, such as `dbtest`. */
const TESTS = String.raw`(?!latest)\w*test(?:s|ing|utils?)?`

/** Commands and scripts print their results, and code for browsers can't use the server's logger. */
export const LOGS = outside(
  String.raw`${TESTS}|\.?bin|cli|cmds?|commands?|management|scripts?|tools?|tasks|build|examples?|demos?|docs|migrations?|versions`,
  String.raw`cli\b|main\.|__main__|manage\.py|setup\.|magefile|gulpfile|gruntfile|[^/]*\.(?:(?:config|stories)\.\w+|[jt]sx|vue|svelte)$|(?:assets|browser|client|frontend|public|static)/.+\.[jt]s$`,
)

/** Some code has to read the environment for all the rest, and scripts have no settings. */
export const USES_SETTINGS = outside(
  String.raw`${TESTS}|\.?bin|cli|cmd|scripts?|tools?|build|examples?|docs|migrations?|conf(?:ig(?:uration|s)?)?|settings|env(?:ironments?)?`,
  String.raw`[^/]*(?:config|settings|\.conf\.)[^/]*$|cli\b|main\.|__main__|env(?:ironment)?\b|[^/]*\.env\.|magefile|gulpfile|gruntfile|manage\.py|wsgi|asgi|setup\.`,
)

/** Migrations of any application contain SQL and use query builders. */
export const QUERIES = outside('migrations?|seeds?', String.raw`upgrade\b|knexfile`)
