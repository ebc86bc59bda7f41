import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, realpathSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll } from 'vitest'

const folders: string[] = []

// Registered once, on import: `afterAll` can't be called from inside a test, where most folders are made.
afterAll(async () => {
  // Unlike its twin that waits, this one begins again where a program that is just ending has left another file.
  for (const folder of folders) await rm(folder, { recursive: true, force: true, maxRetries: 5 })
})

/** A fresh folder, given by its real path, that is removed after the test file. */
export function scratchFolder(): string {
  const folder = realpathSync(mkdtempSync(join(realpathSync(tmpdir()), 'quillmap-test-')))
  folders.push(folder)
  return folder
}

/**
 * Gives the rest of the test file a home folder of its own, with a git identity and the state folder `.quillmap` in it,
 * so that neither the machine's git configuration nor the person's own state, or that of their agents, is read or written.
 */
export function scratchHome(): string {
  const folder = scratchFolder()
  for (const name of Object.keys(process.env)) if (name.startsWith('GIT_')) delete process.env[name]
  for (const name of ['XDG_CONFIG_HOME', 'CODEX_HOME', 'CLAUDE_CONFIG_DIR']) delete process.env[name]
  process.env.GIT_CONFIG_NOSYSTEM = '1'
  process.env.HOME = folder
  process.env.USERPROFILE = folder
  process.env.QUILLMAP_HOME = join(folder, '.quillmap')
  // Background upkeep would still write into a repository while it is being removed.
  const config = '[user]\n\tname = Test\n\temail = test@example.com\n[gc]\n\tauto = 0\n[maintenance]\n\tauto = false\n'
  writeFileSync(join(folder, '.gitconfig'), config)
  return folder
}

/** Writes each text under its path in the folder, and makes the parent folders. */
export function writeFiles(folder: string, files: Record<string, string>): void {
  for (const [path, text] of Object.entries(files)) {
    const file = join(folder, path)
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, text)
  }
}

/** A repository on `main` (or the branch named) whose one commit holds these files. */
export function scratchRepo(files: Record<string, string>, options: { folder?: string; branch?: string } = {}): string {
  const folder = options.folder ?? scratchFolder()
  mkdirSync(folder, { recursive: true })
  writeFiles(folder, files)
  runGit(folder, 'init', '--quiet', '--initial-branch', options.branch ?? 'main')
  runGit(folder, 'add', '--all')
  runGit(folder, 'commit', '--quiet', '--allow-empty', '--message', 'First commit')
  return folder
}

/** A worktree of the repository in a folder of this name, on a new branch that is called the same. */
export function scratchWorktree(repo: string, name = 'task'): string {
  const folder = join(scratchFolder(), name)
  runGit(repo, 'worktree', 'add', '--quiet', '-b', name, folder)
  return folder
}

/** Writes these files and commits them, with all else that changed. Gives the commit's id. */
export function commitAll(repo: string, files: Record<string, string> = {}, message = 'Next'): string {
  writeFiles(repo, files)
  runGit(repo, 'add', '--all')
  runGit(repo, 'commit', '--quiet', '--allow-empty', '--message', message)
  return idOf(repo)
}

/** The id of a commit, or of whatever else git knows by such a name. */
export function idOf(repo: string, revision = 'HEAD'): string {
  return runGit(repo, 'rev-parse', revision).trim()
}

/** Runs plain git to build a fixture and gives its output. */
export function runGit(folder: string, ...args: string[]): string {
  return execFileSync('git', args, { cwd: folder, encoding: 'utf8', stdio: ['ignore', 'pipe', 'pipe'] })
}
