import { basename } from 'node:path'
import type { Atlas } from '../../../common/records/atlas.ts'
import { repoRoot } from '../../git/repo-root.ts'
import { git } from '../../git/run-git.ts'

export interface ScanOptions {
  /** Scans again even when the atlas of this commit was kept. */
  force?: boolean
}

/** What there is to know of the repository that holds a folder, at its HEAD. It waits for git: call it off the event loop. */
export function scan(folder: string, _options: ScanOptions = {}): Atlas {
  const repo = repoRoot(folder)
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
