import { PROSE } from '../../packs/shared/project.ts'

const TEST_PATH =
  /(?:^|\/)(?:tests?|__tests__|spec|e2e|fixtures?|testdata)\/|\.(?:test|spec)\.[^./]+$|_test\.go$|(?:^|\/)(?:test_[^/]*|conftest)\.py$/
const DOCUMENTS = /(?:^|\/)docs?\//i
const EXAMPLES = /(?:^|\/)(?:examples?|seeds?)\//
const SCRIPTS = /(?:^|\/)scripts?\//

export const isTestPath = (path: string): boolean => TEST_PATH.test(path)

/** Whether a file never reaches the users of the software. Such files have no risks. */
export const notShipped = (path: string): boolean =>
  [TEST_PATH, PROSE, DOCUMENTS, EXAMPLES].some((pattern) => pattern.test(path))

/** Risks in these files can't block a merge. A script may destroy data, but no request runs it. */
export const notForMerge = (path: string): boolean => notShipped(path) || SCRIPTS.test(path)

export const testsLast = <T>(items: Iterable<T>, pathOf: (item: T) => string): T[] =>
  [...items].sort((a, b) => Number(isTestPath(pathOf(a))) - Number(isTestPath(pathOf(b))))
