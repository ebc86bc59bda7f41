// Measures one step of an analysis in a new process, so that nothing is cached: `scan` creates the atlas, `first`
// analyzes the change, `next` analyzes it again after another edit, and `worktree` analyzes a second worktree. Prints
// the time in milliseconds and the peak memory in megabytes.
import { appendFileSync } from 'node:fs'
import { join } from 'node:path'
import { analyze } from '../src/analysis/analyze.ts'
import { scan } from '../src/analysis/atlas/scan.ts'
import { optimizeLater } from '../src/work/queue/v8-flags.ts'

const [step, repo = '', other = ''] = process.argv.slice(2)

// As in the engine.
optimizeLater()

let start = performance.now()
const atlas = scan(repo, { force: true })
if (step !== 'scan') {
  start = performance.now()
  const { files } = analyze(repo, { atlas })
  if (step === 'next') appendFileSync(join(repo, files[0]!.path), '\nexport const another = 1\n')
  if (step !== 'first') {
    start = performance.now()
    analyze(step === 'next' ? repo : other, { atlas })
  }
}
const took = performance.now() - start
console.log(JSON.stringify({ took, memory: process.resourceUsage().maxRSS / 1024 }))
