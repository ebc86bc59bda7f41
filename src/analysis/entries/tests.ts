import type { Layer } from '../../../common/records/profile.ts'
import { IGNORE, VENDORED } from '../../packs/shared/project.ts'
import { roleOf } from '../reading/roles.ts'
import type { Run } from '../reading/run.ts'
import { isSource, TEST_FILE } from '../text/source-files.ts'

// They only show how to use a library or the application. Below the folder of a file router, it is part of the path.
const EXAMPLES = /^(?:(?!(?:app|pages|routes)\/)[^/]+\/)*(?:examples|samples)\//
export const layerByPath = (path: string, config: Run['config']): Layer =>
  isSource(path) && !TEST_FILE.test(path) && !EXAMPLES.test(path) && !IGNORE.test(path) && !VENDORED.test(path)
    ? roleOf(path, config, '')
    : 'test'

/** Whether a file only tests or shows the application. */
export const isTest = (path: string, config: Run['config']): boolean => layerByPath(path, config) === 'test'
