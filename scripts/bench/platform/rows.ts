import { appendFileSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Atlas } from '../../../common/records/atlas.ts'
import { changeIdOf } from '../../../src/base/change-id.ts'
import { parseListing } from '../../../src/git/run/listing.ts'
import { gitSync } from '../../../src/git/run/run-git.ts'
import { Analyzer } from '../../../src/work/queue/analyzer.ts'
import { PAUSE_MS } from '../engine/at-rest.ts'
import type { BenchInput } from '../input/input.ts'
import { analyzeAll, type OpenEngine, openEngine, untilAnalyzed } from '../input/open-engine.ts'
import { type EngineProcess, startEngine } from '../input/own-process.ts'
import type { Row } from '../input/row.ts'
import { type Platform, platformIn, worktreeAt, writePlatform } from './repo.ts'

/** The unavoidable work for analyzing a worktree: git finds the changes, and each changed file is read once. */
const reading = (worktreeOf: (platform: Platform) => string): Omit<Row, 'name' | 'measure'> => ({
  against: '`git diff`, `git status` and reading the changed files once',
  async unavoidable({ folder }) {
    const platform = await platformIn(folder)
    const worktree = worktreeOf(platform)
    const diff = gitSync(worktree, ['diff', '--no-ext-diff', '-M', platform.base])
    gitSync(worktree, ['status', '--porcelain', '-z'])
    for (const [, path = ''] of diff.matchAll(/^\+\+\+ b\/(.+)$/gm)) readFileSync(join(worktree, path), 'utf8')
  },
})

interface Reader extends Platform {
  analyzer: Analyzer
  atlas: Atlas
}

/** Starts a worker like the engine's, and scans the repository. */
async function startReader(platform: Platform): Promise<Reader> {
  const analyzer = new Analyzer()
  return { ...platform, analyzer, atlas: await analyzer.scan(platform.repo) }
}

const analyze = ({ analyzer, atlas, base }: Reader, worktree: string) => analyzer.analyze(worktree, { base, atlas })

/** Used for several runs, like the engine's worker. */
let lasting: Promise<Reader> | undefined

async function timed(run: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await run()
  return performance.now() - start
}

let edits = 0

function changedFile(worktree: string, base: string): string {
  const [path = ''] = parseListing(
    gitSync(worktree, ['diff', '--name-only', '--diff-filter=M', '-z', base, '--', '*.ts']),
  )
  return join(worktree, path)
}

const edit = (file: string) => appendFileSync(file, `\nexport const edited${++edits} = ${edits}\n`)

const nextAnalysisOf = (files: number, worktreeOf: (platform: Platform) => string): Row => ({
  name: `the next analysis after an edit, with ${files} changed ${files === 1 ? 'file' : 'files'} among 4,700`,
  async measure({ folder }) {
    const platform = await platformIn(folder)
    const worktree = worktreeOf(platform)
    lasting ??= startReader(platform)
    const reader = await lasting
    await analyze(reader, worktree)
    edit(changedFile(worktree, platform.base))
    return timed(() => analyze(reader, worktree))
  },
  ...reading(worktreeOf),
})

export const nextAnalyses = [
  nextAnalysisOf(465, ({ feature }) => feature),
  nextAnalysisOf(20, ({ twenty }) => twenty),
  nextAnalysisOf(1, ({ one }) => one),
]

let worktrees = 0

export const anotherWorktree: Row = {
  name: 'the first analysis of a second worktree, with 20 changed files among 4,700',
  async measure({ folder }) {
    const platform = await platformIn(folder)
    lasting ??= startReader(platform)
    const reader = await lasting
    await analyze(reader, platform.feature)
    const worktree = await worktreeAt(platform.repo, `second-${++worktrees}`, 20, 20 * worktrees)
    return timed(() => analyze(reader, worktree))
  },
  ...reading(({ twenty }) => twenty),
}

export const firstAnalysisOf465: Row = {
  name: 'the first analysis of 465 changed files among 4,700',
  async measure({ folder }) {
    const platform = await platformIn(folder)
    const reader = await startReader(platform)
    const took = await timed(() => analyze(reader, platform.feature))
    reader.analyzer.stop()
    return took
  },
  ...reading(({ feature }) => feature),
}

/** Without a change, the unavoidable work is to read each file once. */
const readingAll: Omit<Row, 'name' | 'measure'> = {
  against: '`git status` and reading its files once',
  async unavoidable({ folder }) {
    const { repo } = await platformIn(folder)
    gitSync(repo, ['status', '--porcelain', '-z'])
    for (const path of parseListing(gitSync(repo, ['ls-files', '-z']))) readFileSync(join(repo, path), 'utf8')
  },
}

export const firstScanOf4700: Row = {
  name: 'the first scan of 4,700 files',
  async measure({ folder }) {
    const { repo } = await platformIn(folder)
    rmSync(join(repo, '.quillmap/atlas.json'), { force: true })
    const analyzer = new Analyzer()
    const took = await timed(() => analyzer.scan(repo))
    analyzer.stop()
    return took
  },
  ...readingAll,
}

export const scanAfterCommit: Row = {
  name: 'the scan after one more commit, of 4,700 files',
  async measure({ folder }) {
    const platform = await platformIn(folder)
    lasting ??= startReader(platform)
    const { analyzer } = await lasting
    writeFileSync(join(platform.repo, 'packages/core/src/lib/more.ts'), `export const more = ${++edits}\n`)
    gitSync(platform.repo, ['add', '--all', '--', 'packages'])
    const identity = ['-c', 'user.name=Bench', '-c', 'user.email=bench@example.com', '-c', 'commit.gpgsign=false']
    gitSync(platform.repo, [...identity, 'commit', '--quiet', '--message', 'One more file'])
    return timed(() => analyzer.scan(platform.repo))
  },
  ...readingAll,
}

let open: Promise<OpenEngine> | undefined

async function openPage({ folder }: BenchInput): Promise<OpenEngine> {
  const { repo, feature } = await platformIn(folder)
  return openEngine(join(folder, 'open'), [repo], ({ path }) => path === feature)
}

export const saveShown: Row = {
  name: 'from a save to the new analysis in an open page, with 465 changed files among 4,700',
  async measure(input) {
    open ??= openPage(input)
    const engine = await open
    const { shown } = engine
    const file = changedFile(shown.path, (await platformIn(input.folder)).base)
    await wait(PAUSE_MS)
    const start = await untilAnalyzed(engine, () => edit(file))
    await (await engine.ask(`/api/analysis?s=${shown.id}`)).arrayBuffer()
    return performance.now() - start
  },
  ...reading(({ feature }) => feature),
}

export const openMemory: Row = {
  name: 'the memory of the engine after saves in 465 changed files among 4,700',
  unit: 'MB',
  async measure(input) {
    await saveShown.measure(input)
    const { memory } = await open!
    await wait(PAUSE_MS)
    return memory()
  },
  against: 'what it should stay below',
  unavoidable: async () => 300,
}

interface ManyWorktrees extends EngineProcess {
  platforms: Platform[]
}

const REPOS = 4
/** Besides the three of each platform. */
const MORE_WORKTREES = 11

/** Starts an engine for four repositories, and waits until it has analyzed 56 worktrees. */
async function openMany({ folder }: BenchInput): Promise<ManyWorktrees> {
  const platforms: Platform[] = []
  for (let seed = 1; seed <= REPOS; seed++) {
    const platform = await writePlatform(join(folder, `many-${seed}`), seed)
    for (let n = 1; n <= MORE_WORKTREES; n++) await worktreeAt(platform.repo, `more-${n}`, 20, 20 * n, seed)
    platforms.push(platform)
  }
  const repos = platforms.map(({ repo }) => repo)
  const engine = startEngine(join(folder, 'many'), repos)
  await analyzeAll(engine, REPOS * (3 + MORE_WORKTREES))
  return { ...engine, platforms }
}

let many: Promise<ManyWorktrees> | undefined

export const memoryOfMany: Row = {
  name: 'the memory of the engine two minutes after analyzing 56 worktrees of four repositories with 4,700 files each',
  unit: 'MB',
  async measure(input) {
    if (!many) {
      many = openMany(input)
      await many
      await wait(2 * 60_000)
    }
    return (await many).memory()
  },
  against: 'what it should stay below',
  unavoidable: async () => 400,
}

const SAVES = 600
const SAVING_MS = 4 * 60_000
let saved: Promise<void> | undefined

/** Opens a change with 465 files, and saves files in eight worktrees in turn, four of which have as many. */
async function saveInMany({ ask, platforms }: ManyWorktrees): Promise<void> {
  await ask(`/api/analysis?s=${changeIdOf(platforms[0]!.feature)}`)
  const files = platforms.flatMap(({ feature, twenty, base }) => [
    changedFile(feature, base),
    changedFile(twenty, base),
  ])
  const start = performance.now()
  for (let n = 0; n < SAVES; n++) {
    edit(files[n % files.length]!)
    await wait(start + ((n + 1) * SAVING_MS) / SAVES - performance.now())
  }
}

export const memoryAfterSaves: Row = {
  name: 'the memory of the engine two minutes after 600 saves in eight of these worktrees, four with 465 changed files',
  unit: 'MB',
  async measure(input) {
    many ??= openMany(input)
    const engine = await many
    saved ??= saveInMany(engine).then(() => wait(2 * 60_000))
    await saved
    return engine.memory()
  },
  against: 'what it should stay below',
  unavoidable: async () => 400,
}
