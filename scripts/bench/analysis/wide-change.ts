import { appendFileSync, existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { gitSync } from '../../../src/git/run/run-git.ts'
import { Analyzer } from '../../../src/work/queue/analyzer.ts'
import { moduleText } from '../input/code.ts'
import { type BenchInput, commitAll } from '../input/input.ts'
import type { Row } from '../input/row.ts'

const FILES = 5000
const MODULES_PER_FILE = 3

const pathOf = (n: number) => `src/part-${n % 100}/file-${n}.ts`

/** Returns a repository with 5,000 files, in which every line has a new indentation. */
function wideChange({ folder }: BenchInput): string {
  const repo = join(folder, 'wide')
  if (existsSync(repo)) return repo
  for (let n = 0; n < 100; n++) mkdirSync(join(repo, pathOf(n), '..'), { recursive: true })
  const write = (indented: (text: string) => string) => {
    for (let n = 0; n < FILES; n++) {
      const modules = Array.from({ length: MODULES_PER_FILE }, (_, at) => moduleText(n * MODULES_PER_FILE + at))
      writeFileSync(join(repo, pathOf(n)), indented(modules.join('\n')))
    }
  }
  write((text) => text)
  commitAll(repo)
  write((text) => text.replace(/^/gm, ' '))
  return repo
}

let edits = 0
let reader: { analyze(): Promise<unknown> } | undefined

/** Starts a worker like the engine's, and analyzes the change. */
async function startReader(repo: string) {
  const analyzer = new Analyzer()
  const atlas = await analyzer.scan(repo)
  const analyze = () => analyzer.analyze(repo, { base: 'HEAD', atlas })
  await analyze()
  return { analyze }
}

export const nextOfWideChange: Row = {
  name: 'the next analysis after an edit, with 5,000 changed files',
  async measure(input) {
    const repo = wideChange(input)
    reader ??= await startReader(repo)
    appendFileSync(join(repo, pathOf(0)), `export const edited${++edits} = ${edits}\n`)
    const start = performance.now()
    await reader.analyze()
    return performance.now() - start
  },
  against: '`git status`, and `git diff` of the edited file',
  async unavoidable(input) {
    const repo = wideChange(input)
    gitSync(repo, ['status', '--porcelain', '-z'])
    gitSync(repo, ['diff', 'HEAD', '--', pathOf(0)])
  },
}
