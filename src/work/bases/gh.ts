import { runProgram } from '../../base/programs/programs.ts'
import { gitEnvironment } from '../../git/run/run-git.ts'

/** What the code host's command line says; '' when it is missing or signed out, or doesn't know. */
export async function askGh(folder: string, args: readonly string[], timeoutMs?: number): Promise<string> {
  const result = await runProgram('gh', args, { cwd: folder, env: gitEnvironment(process.env), timeoutMs })
  return result.ok ? result.stdout : ''
}

/** The JSON object in an answer; null when there is none. */
export function parseAnswer(text: string): Record<string, unknown> | null {
  try {
    const value: unknown = JSON.parse(text)
    return typeof value === 'object' ? (value as Record<string, unknown> | null) : null
  } catch {
    return null
  }
}
