import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, realpathSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll } from 'vitest'

const folders: string[] = []

// Registered on import, since `afterAll` can't be called in a test, where most folders are created.
afterAll(async () => {
  // Unlike `rmSync`, this retries if a process that is ending has created another file.
  for (const folder of folders) await rm(folder, { recursive: true, force: true, maxRetries: 5 })
})

/** Creates a folder that is removed after the test file, and returns its real path. */
export function scratchFolder(): string {
  const folder = realpathSync(mkdtempSync(join(realpathSync(tmpdir()), 'quillmap-test-')))
  folders.push(folder)
  return folder
}

/**
 * Creates a home folder for the rest of the test file, with a git identity and the state folder `.quillmap`. Keeps
 * tests from reading or changing the developer's own configuration of git, Quillo and agents.
 */
export function scratchHome(): string {
  const folder = scratchFolder()
  for (const name of Object.keys(process.env)) if (name.startsWith('GIT_')) delete process.env[name]
  for (const name of ['XDG_CONFIG_HOME', 'CODEX_HOME', 'CLAUDE_CONFIG_DIR']) delete process.env[name]
  process.env.GIT_CONFIG_NOSYSTEM = '1'
  process.env.HOME = folder
  process.env.USERPROFILE = folder
  process.env.QUILLMAP_HOME = join(folder, '.quillmap')
  // Background maintenance would write to a repository while it is being removed.
  const config = '[user]\n\tname = Test\n\temail = test@example.com\n[gc]\n\tauto = 0\n[maintenance]\n\tauto = false\n'
  writeFileSync(join(folder, '.gitconfig'), config)
  return folder
}

/** Writes texts by path, and creates the parent folders. */
export function writeFiles(folder: string, files: Record<string, string>): void {
  for (const [path, text] of Object.entries(files)) {
    const file = join(folder, path)
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, text)
  }
}

/** Creates a repository with one commit that contains these files, on `main` by default. */
export function scratchRepo(files: Record<string, string>, options: { folder?: string; branch?: string } = {}): string {
  const folder = options.folder ?? scratchFolder()
  mkdirSync(folder, { recursive: true })
  writeFiles(folder, files)
  runGit(folder, 'init', '--quiet', '--initial-branch', options.branch ?? 'main')
  runGit(folder, 'add', '--all')
  runGit(folder, 'commit', '--quiet', '--allow-empty', '--message', 'First commit')
  return folder
}

/** Adds a worktree to the repository. Its folder and its new branch have this name. */
export function scratchWorktree(repo: string, name = 'task'): string {
  const folder = join(scratchFolder(), name)
  runGit(repo, 'worktree', 'add', '--quiet', '-b', name, folder)
  return folder
}

/** Writes these files, commits all changes and returns the commit's id. */
export function commitAll(repo: string, files: Record<string, string> = {}, message = 'Next'): string {
  writeFiles(repo, files)
  runGit(repo, 'add', '--all')
  runGit(repo, 'commit', '--quiet', '--allow-empty', '--message', message)
  return idOf(repo)
}

export function idOf(repo: string, revision = 'HEAD'): string {
  return runGit(repo, 'rev-parse', revision).trim()
}

export function runGit(folder: string, ...args: string[]): string {
  return execFileSync('git', args, { cwd: folder, encoding: 'utf8', stdio: ['ignore', 'pipe', 'pipe'] })
}
