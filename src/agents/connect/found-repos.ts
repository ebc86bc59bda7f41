import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, join } from 'node:path'
import type { FoundRepo } from '../../../common/records/setup.ts'
import { namesIn } from '../../base/files/folders.ts'
import { changedAt } from '../../base/files/paths.ts'
import { readAhead } from '../../base/read-ahead.ts'
import { parseLine } from '../../git/run/listing.ts'
import { git } from '../../git/run/run-git.ts'
import { mainCheckoutOf } from '../../git/worktree/main-checkout.ts'

/** Folders in which developers often keep their repositories. No other ones are searched. */
const FOLDERS = ['code', 'dev', 'Developer', 'src', 'projects']
const MOST = 8
const GIT_MS = 2000
const AT_ONCE = 8

/** Returns the repositories in these folders, last used first. Linked worktrees count for their main checkout. */
export async function foundRepos(): Promise<FoundRepo[]> {
  const lastUsed = new Map<string, number>()
  const places = FOLDERS.flatMap((name) => checkoutsIn(join(homedir(), name)))
  for await (const [place, repo] of readAhead(places, AT_ONCE, repositoryOf)) {
    if (repo) lastUsed.set(repo, Math.max(lastUsed.get(repo) ?? 0, changedAt(join(place, '.git'))))
  }
  return [...lastUsed]
    .sort(([, a], [, b]) => b - a)
    .slice(0, MOST)
    .map(([path, at]) => ({
      path,
      name: basename(path),
      worktrees: namesIn(join(path, '.git/worktrees')).length,
      lastUsed: at,
    }))
}

function checkoutsIn(folder: string): string[] {
  return namesIn(folder)
    .map((name) => join(folder, name))
    .filter((path) => existsSync(join(path, '.git')))
}

async function repositoryOf(place: string): Promise<string | undefined> {
  const args = ['rev-parse', '--path-format=absolute', '--git-common-dir']
  const shared = parseLine(await git(place, args, { onFailure: 'empty', timeoutMs: GIT_MS }))
  return shared ? mainCheckoutOf(place, shared) : undefined
}
