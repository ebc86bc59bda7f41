import { type ProgramOptions, type ProgramResult, runProgram, runProgramSync } from '../../base/programs/programs.ts'

// Settings of the user that would change the output. The first two would even run programs, which may come from the
// branch under review.
const SETTINGS = [
  'core.hooksPath=/dev/null',
  'core.fsmonitor=false',
  'core.quotePath=false',
  'color.ui=false',
  'color.diff=false',
  'color.grep=false',
  'diff.noprefix=false',
  'diff.mnemonicPrefix=false',
  'diff.srcPrefix=a/',
  'diff.dstPrefix=b/',
  'diff.suppressBlankEmpty=false',
  'diff.interHunkContext=0',
  'diff.submodule=short',
  'grep.lineNumber=false',
  'grep.column=false',
  'i18n.logOutputEncoding=UTF-8',
  'log.showSignature=false',
].flatMap((setting) => ['-c', setting])

// Git sets these for its hooks, in which agents may run `quillmap`. They would redirect our calls to another
// repository, or change how paths and diffs are read. GIT_CONFIG_COUNT isn't one of them: some machines use it to
// configure all programs.
const OF_ANOTHER_CALL = [
  'GIT_ALTERNATE_OBJECT_DIRECTORIES',
  'GIT_COMMON_DIR',
  'GIT_CONFIG',
  'GIT_CONFIG_PARAMETERS',
  'GIT_DIFF_OPTS',
  'GIT_DIR',
  'GIT_EXTERNAL_DIFF',
  'GIT_GLOB_PATHSPECS',
  'GIT_GRAFT_FILE',
  'GIT_ICASE_PATHSPECS',
  'GIT_IMPLICIT_WORK_TREE',
  'GIT_INDEX_FILE',
  'GIT_INTERNAL_SUPER_PREFIX',
  'GIT_LITERAL_PATHSPECS',
  'GIT_NAMESPACE',
  'GIT_NOGLOB_PATHSPECS',
  'GIT_NO_REPLACE_OBJECTS',
  'GIT_OBJECT_DIRECTORY',
  'GIT_PREFIX',
  'GIT_QUARANTINE_PATH',
  'GIT_REPLACE_REF_BASE',
  'GIT_SHALLOW_FILE',
  'GIT_WORK_TREE',
]

/** In bytes. A command that writes more is stopped. */
export const MAX_OUTPUT = 64 * 1024 * 1024
// Lower for commands that run all the time, in many worktrees.
const MAX_QUIET_OUTPUT = 32 * 1024 * 1024
const PATIENCE_MS = 60_000

/** `reason` is git's message without the command; `code` is the exit status, if there was one. */
export class GitError extends Error {
  override name = 'GitError'
  reason: string
  code: number | null

  constructor(args: readonly string[], reason: string, code: number | null) {
    super(`git ${args.join(' ')} failed: ${reason}`)
    this.reason = reason
    this.code = code
  }
}

/**
 * Blocks the thread, and returns the output untrimmed. Throws a `GitError`; with `allowFail`, returns what git wrote
 * before it failed.
 */
export function gitSync(repo: string, args: readonly string[], options: { allowFail?: boolean } = {}): string {
  const result = runProgramSync('git', [...SETTINGS, ...args], settingsFor(repo, MAX_OUTPUT))
  return options.allowFail ? result.stdout : outputOf(args, result)
}

/** Returns only the beginning of an output that is too long. */
export function gitSyncTruncated(repo: string, args: readonly string[]): { bytes: Buffer; isWhole: boolean } {
  const result = runProgramSync('git', [...SETTINGS, ...args], settingsFor(repo, MAX_OUTPUT))
  const isTooLong = !result.ok && result.bytes.length >= MAX_OUTPUT
  if (!isTooLong) throwFailure(args, result)
  return { bytes: result.bytes, isWhole: !isTooLong }
}

/** Returns what git wrote, even if it failed. */
export function gitSyncWithInput(repo: string, args: readonly string[], input: string): Buffer {
  return runProgramSync('git', [...SETTINGS, ...args], { ...settingsFor(repo, MAX_OUTPUT), input }).bytes
}

/** Returns the output untrimmed. Rejects with a `GitError`. */
export async function gitOrThrow(
  repo: string,
  args: readonly string[],
  options: Pick<ProgramOptions, 'timeoutMs'> = {},
): Promise<string> {
  return outputOf(args, await run(repo, args, MAX_OUTPUT, options))
}

/**
 * For all commands of regular checks: a network drive may never respond. With `allowNo`, returns '' if git exits with
 * an error.
 */
export async function gitWithTimeout(
  repo: string,
  args: readonly string[],
  options: { allowNo?: true } = {},
): Promise<string> {
  const result = await run(repo, args, MAX_QUIET_OUTPUT, { timeoutMs: PATIENCE_MS })
  return options.allowNo && result.code ? '' : outputOf(args, result)
}

/** Returns the output untrimmed. */
export async function gitOrEmpty(
  repo: string,
  args: readonly string[],
  options: Pick<ProgramOptions, 'timeoutMs'> = {},
): Promise<string> {
  const result = await run(repo, args, MAX_QUIET_OUTPUT, options)
  return result.ok ? result.stdout : ''
}

/** Returns what git wrote before it failed. `diff --no-index`, for example, exits with 1 if it finds a difference. */
export async function gitPartialOutput(
  repo: string,
  args: readonly string[],
  { maxOutput = MAX_QUIET_OUTPUT, ...options }: Pick<ProgramOptions, 'timeoutMs' | 'maxOutput'> = {},
): Promise<string> {
  return (await run(repo, args, maxOutput, options)).stdout
}

/** Returns undefined if git fails. */
export async function gitBytes(repo: string, args: readonly string[]): Promise<Buffer | undefined> {
  const result = await run(repo, args, MAX_OUTPUT)
  return result.ok ? result.bytes : undefined
}

export async function gitSucceeds(repo: string, args: readonly string[]): Promise<boolean> {
  return (await run(repo, args, MAX_QUIET_OUTPUT)).ok
}

/** Returns our own environment, without the variables of a git command that may have started us. */
export function gitEnvironment(own: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const environment = { ...own }
  for (const name of OF_ANOTHER_CALL) delete environment[name]
  // Otherwise `git status` locks the index, and an agent's own git command may fail. Commands that write still take the
  // locks that they need.
  environment.GIT_OPTIONAL_LOCKS = '0'
  // No one would answer a password prompt, and git would wait forever.
  environment.GIT_TERMINAL_PROMPT = '0'
  return environment
}

function run(
  repo: string,
  args: readonly string[],
  maxOutput: number,
  options: Pick<ProgramOptions, 'timeoutMs'> = {},
): Promise<ProgramResult> {
  return runProgram('git', [...SETTINGS, ...args], { ...settingsFor(repo, maxOutput), ...options })
}

function settingsFor(repo: string, maxOutput: number) {
  return { cwd: repo, env: gitEnvironment(process.env), maxOutput }
}

function outputOf(args: readonly string[], result: ProgramResult): string {
  throwFailure(args, result)
  return result.stdout
}

function throwFailure(args: readonly string[], result: ProgramResult): void {
  if (result.ok) return
  // Git often adds advice after the line that names the error.
  const [fatal] = /^fatal: .+/m.exec(result.code === null ? '' : result.stderr) ?? []
  throw new GitError(args, fatal ?? result.reason, result.code)
}
