import { existsSync, mkdirSync, rmSync, symlinkSync } from 'node:fs'
import { dirname } from 'node:path'
import { runProgram } from '../../base/programs/programs.ts'
import { home } from '../../base/state/home.ts'

const LOOK_MS = 10_000

/**
 * With the state folder as its prefix, `npx` takes nothing from an agent's project. It then looks there for the machine's own
 * settings, too, such as a company's certificates: these are linked.
 */
export async function shareNpmSettings(): Promise<void> {
  const link = home('etc', 'npmrc')
  mkdirSync(dirname(link), { recursive: true })
  const { stdout } = await runProgram('npm', ['config', 'get', 'globalconfig'], { cwd: home(), timeoutMs: LOOK_MS })
  rmSync(link, { force: true })
  if (existsSync(stdout.trim())) symlinkSync(stdout.trim(), link)
}
