import { runProgram } from '../../base/programs/programs.ts'
import { isInstalled } from '../../base/programs/search-path.ts'
import { gitEnvironment } from '../../git/run/run-git.ts'

/** Runs the GitHub CLI. Returns '' if it fails, for example because it isn't installed or signed in. */
export async function askGh(folder: string, args: readonly string[], timeoutMs?: number): Promise<string> {
  // Trying to start a missing program blocks the engine longer than this, once for each branch.
  if (!isInstalled('gh')) return ''
  const result = await runProgram('gh', args, { cwd: folder, env: gitEnvironment(process.env), timeoutMs })
  return result.ok ? result.stdout : ''
}
