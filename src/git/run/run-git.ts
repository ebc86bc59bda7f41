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

/** For all commands of regular checks, which run in many worktrees: a network drive may never respond. */
export const IN_CHECKS = { timeoutMs: 60_000, maxOutput: 32 * 1024 * 1024 }

export interface GitOptions extends Pick<ProgramOptions, 'timeoutMs' | 'maxOutput' | 'input'> {
  /** Default: "text", which isn't trimmed. */
  output?: 'text' | 'bytes'
  /**
   * Action if git fails. Default: throw a `GitError`. "output": return what git wrote until then. "empty": return
   * nothing. "no": return nothing if git exits with an error, which means no to many questions, but throw if it was
   * stopped or couldn't start.
   */
  onFailure?: 'throw' | 'output' | 'empty' | 'no'
  /** Cuts an output that is too long, instead of failing. It then has `maxOutput` bytes. */
  isCut?: true
}

type Output<O extends GitOptions> = O extends { output: 'bytes' } ? Buffer : string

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

/** Runs git, and returns its output. */
export async function git<const O extends GitOptions>(
  repo: string,
  args: readonly string[],
  options = {} as O,
): Promise<Output<O>> {
  return outputOf(args, await runProgram('git', [...SETTINGS, ...args], settingsFor(repo, options)), options)
}

/** Like `git`, but blocks the thread. */
export function gitSync<const O extends GitOptions>(
  repo: string,
  args: readonly string[],
  options = {} as O,
): Output<O> {
  return outputOf(args, runProgramSync('git', [...SETTINGS, ...args], settingsFor(repo, options)), options)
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

function settingsFor(repo: string, { timeoutMs, maxOutput = MAX_OUTPUT, input }: GitOptions) {
  return { cwd: repo, env: gitEnvironment(process.env), timeoutMs, maxOutput, input }
}

function outputOf<O extends GitOptions>(args: readonly string[], result: ProgramResult, options: O): Output<O> {
  const { output = 'text', onFailure = 'throw', isCut, maxOutput = MAX_OUTPUT } = options
  const isKept = result.ok || onFailure === 'output' || (isCut && result.bytes.length >= maxOutput)
  if (!isKept && (onFailure === 'throw' || (onFailure === 'no' && !result.code))) throw errorOf(args, result)
  const bytes = isKept ? result.bytes : Buffer.alloc(0)
  return (output === 'bytes' ? bytes : isKept ? result.stdout : '') as Output<O>
}

function errorOf(args: readonly string[], { code, stderr, reason }: ProgramResult): GitError {
  // Git often adds advice after the line that names the error.
  const [fatal] = /^fatal: .+/m.exec(code === null ? '' : stderr) ?? []
  return new GitError(args, fatal ?? reason, code)
}
