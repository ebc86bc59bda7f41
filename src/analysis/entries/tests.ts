import type { Layer } from '../../../common/records/profile.ts'
import { IGNORE, VENDORED } from '../../packs/shared/project.ts'
import { roleOf } from '../reading/roles.ts'
import type { Run } from '../reading/run.ts'
import { isSource, TEST_FILE } from '../text/source-files.ts'

// Examples only show how to use a library or the application, and fake servers replace others during development.
// Below the folder of a file router, such a name is part of the path.
const NOT_IN_USE =
  /^(?:(?!(?:app|pages|routes)\/)[^/]+\/)*(?:(?:examples|samples|mocks?|fakes?)\/|(?:mock|fake)(?:[-_.]?(?:server|backend|api|service)s?\b|\.\w+$))/i

export const layerByPath = (path: string, config: Run['config']): Layer =>
  isSource(path) && !TEST_FILE.test(path) && !NOT_IN_USE.test(path) && !IGNORE.test(path) && !VENDORED.test(path)
    ? roleOf(path, config, '')
    : 'test'

/** Whether a file only tests or shows the application. */
export const isTest = (path: string, config: Run['config']): boolean => layerByPath(path, config) === 'test'
