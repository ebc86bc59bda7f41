import { basename } from 'node:path'
import type { Atlas } from '../../../common/records/atlas.ts'
import { git } from '../../git/run-git.ts'

/** What there is to know of a whole repository at its HEAD. It waits for git: call it off the event loop. */
export function scan(repo: string): Atlas {
  const started = Date.now()
  const head = git(repo, ['rev-parse', '--verify', '--quiet', 'HEAD'], { allowFail: true }).trim() || 'none'
  return {
    version: 5,
    repo: basename(repo),
    head,
    scannedAt: new Date(started).toISOString(),
    ms: Date.now() - started,
    files: { total: 0, scanned: 0, code: 0 },
    languages: [],
    stack: [],
    tables: [],
    dataAccess: null,
    effects: [],
    layers: [],
    graphql: { queries: [], mutations: [], subscriptions: [], types: 0, files: [] },
    conventions: [],
    rules: [],
    ruleFiles: [],
    profileSource: null,
    suggestedProfile: null,
  }
}
