import { execFileSync } from 'node:child_process'
import { appendFileSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { moduleText } from './code.ts'

export interface BenchInput {
  /** For the files of the benchmarks. It is deleted at the end. */
  folder: string
  /** A repository with 20,000 modules. The current branch changes 500 of them. */
  large: string
  /** A small repository. */
  busy: string
  /** 40 worktrees of `busy`, each with a commit and an uncommitted edit. */
  worktrees: string[]
}

const FILES = 20_000
const CHANGED = 500
const WORKTREES = 40

/** The code that is added to each changed module. */
const ADDED = `  console.log('found', id)
  await db.query('UPDATE orders_10 SET seen = now() WHERE id = $1', [id])
  await fetch('https://mail.example.com/found', { method: 'POST' })`

/** Returns the repositories for the benchmarks. They are created when they are first accessed. */
export function makeInput(folder: string): BenchInput {
  let large: string | undefined
  let small: Pick<BenchInput, 'busy' | 'worktrees'> | undefined
  return {
    folder,
    get large() {
      large ??= makeLarge(join(folder, 'large'))
      return large
    },
    get busy() {
      small ??= makeBusy(folder)
      return small.busy
    },
    get worktrees() {
      small ??= makeBusy(folder)
      return small.worktrees
    },
  }
}

function makeLarge(large: string): string {
  makeRepo(large, FILES, moduleText)
  git(large, 'switch', '--quiet', '--create', 'feature')
  for (let n = 0; n < FILES; n += FILES / CHANGED)
    writeFileSync(join(large, pathOf(n)), moduleText(n).replace('  return { id,', `${ADDED}\n  return { id,`))
  git(large, 'commit', '--quiet', '--all', '--message', 'Change 500 files')
  return large
}

function makeBusy(folder: string): Pick<BenchInput, 'busy' | 'worktrees'> {
  const busy = join(folder, 'busy')
  makeRepo(busy, 200)
  const worktrees = Array.from({ length: WORKTREES }, (_, n) => {
    const path = join(folder, 'worktrees', `task-${n}`)
    git(busy, 'worktree', 'add', '--quiet', '-b', `task-${n}`, path)
    writeFileSync(join(path, `task-${n}.ts`), `export const task = ${n}\n`)
    git(path, 'add', '--all')
    git(path, 'commit', '--quiet', '--message', `Task ${n}`)
    appendFileSync(join(path, pathOf(n)), '\n// Not finished.\n')
    return path
  })
  return { busy, worktrees }
}

const smallText = (n: number) => `import { value${n} } from './other'\n\nexport const next${n} = value${n} + 1\n`

function makeRepo(folder: string, files: number, textOf = smallText): void {
  for (let n = 0; n < files; n++) {
    const file = join(folder, pathOf(n))
    if (n % 50 === 0) mkdirSync(join(file, '..'), { recursive: true })
    writeFileSync(file, textOf(n))
  }
  commitAll(folder)
}

/** Turns a folder into a repository, and commits all of its files. */
export function commitAll(folder: string): void {
  git(folder, 'init', '--quiet', '--initial-branch', 'main')
  git(folder, 'config', 'gc.auto', '0')
  git(folder, 'add', '--all')
  git(folder, 'commit', '--quiet', '--message', 'Start')
}

/** Adds a worktree to a repository, and commits another file in it. */
export function worktreeWith(repo: string, folder: string, path: string, text: string): void {
  git(repo, 'worktree', 'add', '--quiet', '--detach', folder)
  writeFileSync(join(folder, path), text)
  git(folder, 'add', '--all')
  git(folder, 'commit', '--quiet', '--message', 'One more file')
}

/** Each folder has 50 files. */
const pathOf = (n: number) => `src/part-${Math.floor(n / 50)}/file-${n}.ts`

export function git(folder: string, ...args: string[]): void {
  const identity = ['-c', 'user.name=Bench', '-c', 'user.email=bench@example.com', '-c', 'commit.gpgsign=false']
  execFileSync('git', [...identity, ...args], { cwd: folder, stdio: ['ignore', 'ignore', 'inherit'] })
}
