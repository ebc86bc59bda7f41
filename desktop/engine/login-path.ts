import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { attempt } from '../../common/attempt.ts'
import { namesIn } from '../../src/base/files/folders.ts'

const MARK = '__PATH__'
const EXTRA = ['/opt/homebrew/bin', '/usr/local/bin']
const EXTRA_AT_HOME = [
  '.local/bin',
  '.volta/bin',
  '.bun/bin',
  '.cargo/bin',
  '.npm-global/bin',
  'Library/pnpm',
  '.asdf/shims',
]

/** Returns the PATH of the user's terminal. Apps started without one only get the system's folders. */
export function shellPath(env: NodeJS.ProcessEnv): string {
  const extras = [...EXTRA, ...EXTRA_AT_HOME.map((folder) => join(homedir(), folder)), nvmBin(env) ?? '']
  const folders = [...(askLoginShell(env) || (env.PATH ?? '')).split(':'), ...extras.filter(existsSync)]
  return [...new Set(folders.filter(Boolean))].join(':')
}

/** Not an interactive shell, since its startup files may request permissions in the app's name. */
function askLoginShell(env: NodeJS.ProcessEnv): string {
  // Quoted, since fish would otherwise print the mark before each folder.
  const print = `printf '%s' "${MARK}$PATH"`
  const { status, stdout } = spawnSync(env.SHELL || '/bin/zsh', ['-lc', print], {
    encoding: 'utf8',
    timeout: 5000,
    env,
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  return status === 0 && stdout.includes(MARK) ? (stdout.split(MARK).at(-1)?.trim() ?? '') : ''
}

/**
 * Returns the `bin` folder of nvm's default Node.js version, or else of the latest one installed. Undefined without
 * nvm.
 */
export function nvmBin(env: NodeJS.ProcessEnv): string | undefined {
  const nvm = env.NVM_DIR || join(homedir(), '.nvm')
  const versions = join(nvm, 'versions/node')
  const installed = namesIn(versions).filter((name) => /^v\d+\.\d+\.\d+$/.test(name))
  installed.sort((a, b) => b.slice(1).localeCompare(a.slice(1), 'en', { numeric: true }))
  const wanted = `v${(attempt(() => readFileSync(join(nvm, 'alias/default'), 'utf8')) ?? '').trim().replace(/^v/, '')}`
  const chosen = /^v\d/.test(wanted) && installed.find((name) => name === wanted || name.startsWith(`${wanted}.`))
  const version = chosen || installed[0]
  return version && join(versions, version, 'bin')
}
