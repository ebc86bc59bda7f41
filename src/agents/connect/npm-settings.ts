import { existsSync, mkdirSync, rmSync, symlinkSync } from 'node:fs'
import { dirname } from 'node:path'
import { runProgram } from '../../base/programs/programs.ts'
import { home } from '../../base/state/home.ts'

const TIMEOUT_MS = 10_000

/**
 * Links the machine's npm settings, such as a company's certificates, to the state folder. `npx` runs with that folder
 * as its prefix, to ignore the agent's project, and therefore looks for them there.
 */
export async function shareNpmSettings(): Promise<void> {
  const link = home('etc', 'npmrc')
  mkdirSync(dirname(link), { recursive: true })
  const { stdout } = await runProgram('npm', ['config', 'get', 'globalconfig'], { cwd: home(), timeoutMs: TIMEOUT_MS })
  rmSync(link, { force: true })
  if (existsSync(stdout.trim())) symlinkSync(stdout.trim(), link)
}
