import { mkdirSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { runProgram } from '../../base/programs/programs.ts'
import { home } from '../../base/state/home.ts'
import { findBrowser, findNpx, installRoot } from './find-shell.ts'

// One version, so that the person's machine runs a newer installer only when this program is updated.
const PLAYWRIGHT = 'playwright-core@1.59.1'
/** Of why an install failed, in characters. */
const ERROR_LENGTH = 400

export interface Installer {
  /** Installs the browser, once for all who ask meanwhile, and tells whether there is one now. */
  installBrowser(): Promise<boolean>
  /** Whether an install is under way, and how the last one failed. */
  installState(): { installing: boolean; error?: string }
}

export function createInstaller(): Installer {
  let installing: Promise<boolean> | undefined
  let error = ''
  const install = async () => {
    error = ''
    const npx = findNpx()
    if (npx === undefined) error = 'Needs Node.js'
    else error = await runInstaller(npx)
    return error === '' && findBrowser() !== undefined
  }
  return {
    installBrowser() {
      installing ??= install().finally(() => {
        installing = undefined
      })
      return installing
    },
    installState: () => ({ installing: installing !== undefined, ...(error && { error }) }),
  }
}

/** How it failed; empty when it didn't. */
async function runInstaller(folder: string): Promise<string> {
  mkdirSync(home(), { recursive: true })
  const { ok, code, stderr, reason } = await runProgram(
    join(folder, 'npx'),
    ['-y', PLAYWRIGHT, 'install', 'chromium-headless-shell'],
    {
      // In a project, `npx` would take that one's packages and settings.
      cwd: home(),
      env: {
        ...process.env,
        // `npx` and the installer look for the `node` beside them.
        PATH: [folder, process.env.PATH].filter(Boolean).join(delimiter),
        PLAYWRIGHT_BROWSERS_PATH: installRoot(),
      },
    },
  )
  if (ok) return ''
  if (code === null) return reason
  return reasonIn(stderr) || `exit ${code}`
}

/** The last error by name, since the lines behind it tell where in a program it arose; else the last line. */
export function reasonIn(stderr: string): string {
  const lines = stderr.trim().split('\n')
  const reason = lines.findLast((line) => /^\w*Error: /.test(line)) ?? lines.at(-1) ?? ''
  return reason.slice(0, ERROR_LENGTH)
}
