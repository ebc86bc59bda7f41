import { existsSync, mkdirSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Analysis } from '../../../common/records/analysis.ts'
import { headOf } from '../../../src/ai/files/worktree-text.ts'
import type { Complete } from '../../../src/ai/models/model-client.ts'
import { snapshot } from '../../../src/ai/story/snapshot.ts'
import { type StoryOptions, writeStory } from '../../../src/ai/story/story.ts'
import { startRun } from '../../../src/ai/story/story-run.ts'
import { analyze } from '../../../src/analysis/analyze.ts'
import { answerTo, shapeIn } from '../../../test/support/services/model-answers.ts'
import { moduleText } from '../input/code.ts'
import { type BenchInput, commitAll } from '../input/input.ts'
import type { Row } from '../input/row.ts'

const FILES = 200
const CHANGED = 120

const edited = (n: number, by: string) =>
  moduleText(n).replace('  return { id,', `  console.log('${by}', id)\n  return { id,`)

/** Returns a repository with 120 changed source files, and its analysis. */
function change({ folder }: BenchInput): { repo: string; analysis: Analysis } {
  const repo = join(folder, 'told')
  if (!existsSync(repo)) {
    mkdirSync(repo)
    for (let n = 0; n < FILES; n++) writeFileSync(join(repo, `file-${n}.ts`), moduleText(n))
    commitAll(repo)
    for (let n = 0; n < CHANGED; n++) writeFileSync(join(repo, `file-${n}.ts`), edited(n, 'found'))
  }
  known ??= analyze(repo, { base: 'HEAD' })
  // A new object each time, so that nothing is cached for it, as after a restart.
  return { repo, analysis: structuredClone(known) }
}

let known: Analysis | undefined
let sent = 0

/** A fake model that answers immediately. */
const complete: Complete = async (_, prompt) => {
  sent += prompt.length
  return JSON.stringify(answerTo(prompt, shapeIn(prompt)!))
}

const optionsFor = ({ repo, analysis }: ReturnType<typeof change>) => ({
  repo,
  worktree: repo,
  change: 'c',
  analysis,
  settings: { apiKey: 'key', model: 'large', fileModel: 'small' },
  context: async () => ({ commits: '', prBody: '', chat: '', touched: new Map<string, string[]>() }),
  complete,
})

const write = (input: BenchInput, more: Partial<StoryOptions> = {}) =>
  writeStory({ ...optionsFor(change(input)), ...more })

export const laterSnapshots: Row = {
  name: 'all later snapshots of a story of 120 lines',
  async measure(input) {
    const run = await startRun({ ...optionsFor(change(input)), force: true })
    let took = 0
    for (const [at, path] of [...run.files.keys()].entries()) {
      const why = `Hands order ${at} to the ${path.slice(5, -3)} others`
      run.lines.set(path, { role: 'Orders', change: `Logs order ${at}`, why, whyLink: 'file-1.ts', at })
      const start = performance.now()
      if (at % 3 === 0) for (let n = 0; n < 2; n++) snapshot(run, 'working')
      took += performance.now() - start
    }
    return took
  },
  against: 'its first',
  async unavoidable(input) {
    const options = optionsFor(change(input))
    const start = performance.now()
    snapshot(await startRun({ ...options, force: true }), 'working')
    return performance.now() - start
  },
}

export const storyAgain: Row = {
  name: 'the story after a restart',
  async measure(input) {
    await write(input)
    const options = optionsFor(change(input))
    const start = performance.now()
    await writeStory(options)
    return performance.now() - start
  },
  against: 'the analysis of the change',
  unavoidable: async (input) => analyze(change(input).repo, { base: 'HEAD' }),
}

/** Returns the number of characters that are sent to models during a job. */
async function charactersOf(job: () => Promise<unknown>): Promise<number> {
  const before = sent
  await job()
  return sent - before
}

let edits = 0

export const sentAfterEdit: Row = {
  name: 'characters sent after one of 120 files was edited',
  unit: 'characters',
  async measure(input) {
    await write(input)
    const { repo } = change(input)
    writeFileSync(join(repo, 'file-0.ts'), edited(0, `edit ${edits++}`))
    const analysis = analyze(repo, { base: 'HEAD' })
    return charactersOf(() => write(input, { analysis }))
  },
  against: 'those of the first story',
  unavoidable: (input) => charactersOf(() => write(input, { force: true })),
}

const READS = 1000

function readHeads({ folder }: BenchInput, name: string, bytes: number): void {
  const file = join(folder, name)
  if (!existsSync(file)) {
    writeFileSync(file, '')
    truncateSync(file, bytes)
  }
  for (let n = 0; n < READS; n++) headOf(folder, name)
}

export const headOfLongFile: Row = {
  name: 'the head of a file of 500 MB, 1,000 times',
  measure: async (input) => readHeads(input, 'long.bin', 500_000_000),
  against: 'of one of 2 KB',
  unavoidable: async (input) => readHeads(input, 'short.bin', 2000),
}
