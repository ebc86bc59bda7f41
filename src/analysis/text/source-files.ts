import { LANGUAGES, languageOf } from '../../packs/registry.ts'

/** The names of test files, which define no entry points. */
export const TEST_FILE = /\.test\.[^/]*$|_test\.go$|(^|\/)(test_[^/]*|tests)\.py$/

/** Whether there is a language reader for the file. */
export const isSource = (path: string): boolean => LANGUAGES.some(({ files }) => files.test(path))

/** Whether a file may contain code of a web client, also in a template. */
export const isScript = (path: string): boolean => languageOf(path).id === 'typescript'

/** Globs for all files that have a language reader. */
export const READER_GLOBS: readonly string[] = LANGUAGES.flatMap(({ globs }) => globs)

/** Files with elements of a page. */
export const MARKUP = /\.(?:vue|svelte|[jt]sx|component\.[jt]s)$/
