import { type ProgramOptions, type ProgramResult, runProgram, runProgramSync } from '../../base/programs/programs.ts'

// What a person's own configuration would otherwise change in the output we read. The first two would run programs, also
// ones that lie in the worktree: a branch under review could bring them along.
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

// What git hands to the hooks it runs, and agents run our command in hooks: each of these would turn our calls to another
// repository, index or worktree, or change how paths and diffs are read. GIT_CONFIG_COUNT stays: machines set it up for
// all their programs.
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

/** As many bytes as `gitSync` takes; what comes after them is lost. */
export const MAX_OUTPUT = 64 * 1024 * 1024
// The quiet form runs all the time, in many worktrees.
const MAX_QUIET_OUTPUT = 32 * 1024 * 1024
const PATIENCE_MS = 60_000

/** A git command that failed; `reason` is what git said, without the command, and `code` its exit status, if it had one. */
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
 * Runs git in a folder, standing still until it ends, and gives its output untrimmed. Throws a `GitError`; with `allowFail`
 * a failure gives what git had written until then.
 */
export function gitSync(repo: string, args: readonly string[], options: { allowFail?: boolean } = {}): string {
  const result = runProgramSync('git', [...SETTINGS, ...args], settingsFor(repo, MAX_OUTPUT))
  return options.allowFail ? result.stdout : outputOf(args, result)
}

/** The same, byte for byte, for an answer that may be longer than we take: its beginning then. */
export function gitSyncTruncated(repo: string, args: readonly string[]): { bytes: Buffer; isWhole: boolean } {
  const result = runProgramSync('git', [...SETTINGS, ...args], settingsFor(repo, MAX_OUTPUT))
  const isTooLong = !result.ok && result.bytes.length >= MAX_OUTPUT
  if (!isTooLong) throwFailure(args, result)
  return { bytes: result.bytes, isWhole: !isTooLong }
}

/** The same with something for git to read, and its output byte for byte; a failure gives what git had written until then. */
export function gitSyncWithInput(repo: string, args: readonly string[], input: string): Buffer {
  return runProgramSync('git', [...SETTINGS, ...args], { ...settingsFor(repo, MAX_OUTPUT), input }).bytes
}

/** Runs git in a folder and gives its output untrimmed; rejects with a `GitError`. */
export async function gitOrThrow(
  repo: string,
  args: readonly string[],
  options: Pick<ProgramOptions, 'timeoutMs'> = {},
): Promise<string> {
  return outputOf(args, await run(repo, args, MAX_OUTPUT, options))
}

/**
 * The same for what is asked in every look at the worktrees, so it is given up after a minute: a network drive may never
 * answer. With `allowNo`, a failing exit status is an answer too, and gives ''.
 */
export async function gitWithTimeout(
  repo: string,
  args: readonly string[],
  options: { allowNo?: true } = {},
): Promise<string> {
  const result = await run(repo, args, MAX_QUIET_OUTPUT, { timeoutMs: PATIENCE_MS })
  return options.allowNo && result.code ? '' : outputOf(args, result)
}

/** Runs git in a folder and gives its output untrimmed, '' on any failure. */
export async function gitOrEmpty(
  repo: string,
  args: readonly string[],
  options: Pick<ProgramOptions, 'timeoutMs'> = {},
): Promise<string> {
  const result = await run(repo, args, MAX_QUIET_OUTPUT, options)
  return result.ok ? result.stdout : ''
}

/** The same, but what git had written when it failed or ran out of time: `diff --no-index` ends with 1 when it finds a difference. */
export async function gitPartialOutput(
  repo: string,
  args: readonly string[],
  { maxOutput = MAX_QUIET_OUTPUT, ...options }: Pick<ProgramOptions, 'timeoutMs' | 'maxOutput'> = {},
): Promise<string> {
  return (await run(repo, args, maxOutput, options)).stdout
}

/** Runs git in a folder and gives its output byte for byte; undefined on any failure. */
export async function gitBytes(repo: string, args: readonly string[]): Promise<Buffer | undefined> {
  const result = await run(repo, args, MAX_OUTPUT)
  return result.ok ? result.bytes : undefined
}

/** Runs git in a folder and tells whether it ended with status 0. */
export async function gitSucceeds(repo: string, args: readonly string[]): Promise<boolean> {
  return (await run(repo, args, MAX_QUIET_OUTPUT)).ok
}

/** The environment git gets: this process's own, without what belongs to the git command that may have started it. */
export function gitEnvironment(own: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const environment = { ...own }
  for (const name of OF_ANOTHER_CALL) delete environment[name]
  // Without it, reading a status takes the index lock, and an agent's own git command at that moment fails. Only locks that
  // git can do without are affected, so calls that write may have it too.
  environment.GIT_OPTIONAL_LOCKS = '0'
  // Nobody sits at the engine's terminal: a question for a password would wait for ever.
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
  // Git often adds advice below the line that says what is wrong.
  const [fatal] = /^fatal: .+/m.exec(result.code === null ? '' : result.stderr) ?? []
  throw new GitError(args, fatal ?? result.reason, result.code)
}
