import { PROSE } from '../../packs/shared/project.ts'

const TEST_PATH =
  /(?:^|\/)(?:tests?|__tests__|spec|e2e|fixtures?|testdata)\/|\.(?:test|spec)\.[^./]+$|_test\.go$|(?:^|\/)(?:test_[^/]*|conftest)\.py$/
const DOCUMENTS = /(?:^|\/)docs?\//i
const EXAMPLES = /(?:^|\/)(?:examples?|seeds?)\//
const SCRIPTS = /(?:^|\/)scripts?\//

export const isTestPath = (path: string): boolean => TEST_PATH.test(path)

/** Whether nothing in a file reaches those who use the software: no risk is about such a file. */
export const notShipped = (path: string): boolean =>
  [TEST_PATH, PROSE, DOCUMENTS, EXAMPLES].some((pattern) => pattern.test(path))

/** Whether a risk in a file can't hold up a merge. A script may destroy data, but nobody's request runs it. */
export const notForMerge = (path: string): boolean => notShipped(path) || SCRIPTS.test(path)

/** The same items, those in test files last. */
export const testsLast = <T>(items: Iterable<T>, pathOf: (item: T) => string): T[] =>
  [...items].sort((a, b) => Number(isTestPath(pathOf(a))) - Number(isTestPath(pathOf(b))))
