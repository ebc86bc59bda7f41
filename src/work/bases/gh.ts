import { runProgram } from '../../base/programs/programs.ts'
import { gitEnvironment } from '../../git/run/run-git.ts'

/** Runs the GitHub CLI. Returns '' if it fails, for example because it isn't installed or signed in. */
export async function askGh(folder: string, args: readonly string[], timeoutMs?: number): Promise<string> {
  const result = await runProgram('gh', args, { cwd: folder, env: gitEnvironment(process.env), timeoutMs })
  return result.ok ? result.stdout : ''
}

/** Returns null if the text isn't a JSON object. */
export function parseAnswer(text: string): Record<string, unknown> | null {
  try {
    const value: unknown = JSON.parse(text)
    return typeof value === 'object' ? (value as Record<string, unknown> | null) : null
  } catch {
    return null
  }
}
