import { mainCheckout } from '../git/main-checkout.ts'
import { changeRepos } from '../work/session/work-state.ts'
import type { Args } from './args.ts'
import { repoArg } from './repo-arg.ts'

/** Has the next engine that starts watch a repository too. */
export function add(args: Args): void {
  const repo = mainCheckout(repoArg(args))
  changeRepos((saved) => [...saved, repo])
  console.log(`watching ${repo}`)
}
