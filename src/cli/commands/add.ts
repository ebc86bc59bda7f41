import { engineUrl } from '../../../common/engine-api.ts'
import { postToEngine, reachEngine } from '../../base/state/engine-client.ts'
import { mainCheckout } from '../../git/worktree/main-checkout.ts'
import { changeRepos } from '../../work/change/work-state.ts'
import type { Args } from '../arguments/args.ts'
import { repoArg } from '../arguments/repo-arg.ts'

const WAIT_MS = 5000

/** Adds a repository to the saved list and to the running engine. */
export async function add(args: Args): Promise<void> {
  const repo = mainCheckout(repoArg(args))
  changeRepos((saved) => [...saved, repo])
  const engine = await reachEngine()
  // An engine that doesn't respond has ended. The next one reads the saved list.
  if (engine) await postToEngine(engine, engineUrl('POST /api/repos'), { path: repo }, WAIT_MS).catch(() => {})
  console.log(`watching ${repo}`)
}
