// Times one step of reading a repository and its change, in a process that has read nothing before: `scan` makes the atlas,
// `first` analyses the change, `next` does it again after one more edit, `worktree` analyses that of a second worktree.
// Prints milliseconds, and the most megabytes that the process took.
import { appendFileSync } from 'node:fs'
import { join } from 'node:path'
import { analyze } from '../src/analysis/analyze.ts'
import { scan } from '../src/analysis/atlas/scan.ts'

const [step, repo = '', other = ''] = process.argv.slice(2)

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
