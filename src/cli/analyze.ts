import { analyze } from '../analysis/analyze.ts'
import type { Args } from './args.ts'
import { repoArg } from './repo-arg.ts'

export function printAnalysis(args: Args): void {
  console.log(JSON.stringify(analyze(repoArg(args), { base: args.flag('base') }), null, 2))
}
