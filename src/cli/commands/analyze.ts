import type { Analysis } from '../../../common/records/analysis.ts'
import { analyze } from '../../analysis/analyze.ts'
import { Refusal } from '../../base/refusal.ts'
import { refCommit } from '../../git/history/refs.ts'
import type { Args } from '../arguments/args.ts'
import { repoArg } from '../arguments/repo-arg.ts'

export async function printAnalysis(args: Args): Promise<void> {
  console.log(JSON.stringify(await analysisOf(repoArg(args), args.flag('base')), null, 2))
}

/** Analyzes a worktree. Refuses a base that isn't a commit. */
export async function analysisOf(worktree: string, base?: string): Promise<Analysis> {
  if (base && !(await refCommit(worktree, base))) throw new Refusal(`"${base}" doesn't name a commit.`)
  return analyze(worktree, { base })
}
