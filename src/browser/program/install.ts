import { mkdirSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { runProgram } from '../../base/programs/programs.ts'
import { home } from '../../base/state/home.ts'
import { findBrowser, findNpx, installRoot } from './find-shell.ts'

// A fixed version, so that only an update of Quillo can run a newer installer.
const PLAYWRIGHT = 'playwright-core@1.59.1'
/** Maximum length of an error message, in characters. */
const ERROR_LENGTH = 400

export interface Installer {
  /** Installs the browser, and returns whether there is one now. Parallel calls share one installation. */
  installBrowser(): Promise<boolean>
  /** `error` is that of the last installation. */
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

/** Returns the error, or ''. */
async function runInstaller(folder: string): Promise<string> {
  mkdirSync(home(), { recursive: true })
  const { ok, code, stderr, reason } = await runProgram(
    join(folder, 'npx'),
    ['-y', PLAYWRIGHT, 'install', 'chromium-headless-shell'],
    {
      // In a project, `npx` would use its packages and settings.
      cwd: home(),
      env: {
        ...process.env,
        // `npx` and the installer need the `node` in the same folder.
        PATH: [folder, process.env.PATH].filter(Boolean).join(delimiter),
        PLAYWRIGHT_BROWSERS_PATH: installRoot(),
      },
    },
  )
  if (ok) return ''
  if (code === null) return reason
  return reasonIn(stderr) || `exit ${code}`
}

/** Returns the last line with a named error, since its stack trace follows, or else the last line. */
export function reasonIn(stderr: string): string {
  const lines = stderr.trim().split('\n')
  const reason = lines.findLast((line) => /^\w*Error: /.test(line)) ?? lines.at(-1) ?? ''
  return reason.slice(0, ERROR_LENGTH)
}
