import { LANGUAGES } from '../../packs/registry.ts'

/** Test files that hold no entry points, by their names alone. */
export const TEST_FILE = /\.test\.|_test\.go$|(^|\/)test_[^/]*\.py$/

/** Whether a language reader claims the path. */
export const isSource = (path: string): boolean => LANGUAGES.some(({ files }) => files.test(path))

/** What the language readers claim, for searches. */
export const READER_GLOBS: readonly string[] = LANGUAGES.flatMap(({ globs }) => globs)
