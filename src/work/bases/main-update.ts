import { basename } from 'node:path'
import type { MainUpdate } from '../../../common/records/work.ts'
import { fastForward, fetchBranch } from '../../git/history/fetch.ts'
import { mainBranch } from '../../git/history/main-branch.ts'
import { branchRef, originRef, shortCommit } from '../../git/history/refs.ts'
import { originUrl } from '../../git/history/remote.ts'

/**
 * Fetches the main branch, and fast-forwards the local one unless it is checked out. Returns undefined without an
 * origin.
 */
export async function updateMain(repo: string): Promise<MainUpdate | undefined> {
  if (!(await originUrl(repo))) return undefined
  const branch = await mainBranch(repo)
  const atOrigin = originRef(branch)
  const from = (await shortCommit(repo, branchRef(branch))) || (await shortCommit(repo, atOrigin))
  const fetched = await fetchBranch(repo, branch)
  if (fetched) await fastForward(repo, branch)
  const update: MainUpdate = { repo: basename(repo), branch, from, to: await shortCommit(repo, atOrigin) }
  return fetched ? update : { ...update, error: `couldn't fetch ${branch} from origin` }
}
