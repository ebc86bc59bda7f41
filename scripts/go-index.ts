// Measures one step of reading a repository's Go code in a new process, so that nothing is cached: `read` reads every
// file once, `first` indexes them, and `again` indexes them after ten edits. Prints the time in milliseconds.
import { appendFileSync } from 'node:fs'
import { join } from 'node:path'
import { listWorkingFiles, readWorking } from '../src/git/files/working-files.ts'
import { goReader } from '../src/packs/go/language.ts'

const [step, repo = ''] = process.argv.slice(2)
const files = listWorkingFiles(repo)

const index = () => {
  goReader.resolve('', 'example.com/large/none', new Set(files), repo)
}

if (step === 'again') {
  index()
  for (const path of files.filter((path) => path.endsWith('.go')).slice(0, 10))
    appendFileSync(join(repo, path), '\nfunc Another() {}\n')
}
const start = performance.now()
if (step === 'read') for (const path of files) readWorking(repo, path)
else index()
console.log(performance.now() - start)
