import { basename } from 'node:path'
import type { MainUpdate } from '../../common/records/work.ts'
import { fastForward, fetchBranch } from '../git/fetch.ts'
import { mainBranch } from '../git/main-branch.ts'
import { branchRef, originRef, shortCommit } from '../git/refs.ts'
import { originUrl } from '../git/remote.ts'

/** Brings the main branch of each repository that has an origin up to date; no worktree's branch is ever changed. */
export async function updateMain(repos: readonly string[]): Promise<MainUpdate[]> {
  const updates: MainUpdate[] = []
  for (const repo of repos) if (await originUrl(repo)) updates.push(await updateOne(repo))
  return updates
}

async function updateOne(repo: string): Promise<MainUpdate> {
  const branch = await mainBranch(repo)
  const atOrigin = originRef(branch)
  const from = (await shortCommit(repo, branchRef(branch))) || (await shortCommit(repo, atOrigin))
  const fetched = await fetchBranch(repo, branch)
  if (fetched) await fastForward(repo, branch)
  const update: MainUpdate = { repo: basename(repo), branch, from, to: await shortCommit(repo, atOrigin) }
  return fetched ? update : { ...update, error: `couldn't fetch ${branch} from origin` }
}
