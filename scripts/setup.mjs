// What the project needs before anything of it can run. Plain Node: it works in a fresh clone.
import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync, readFileSync, statSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = dirname(dirname(fileURLToPath(import.meta.url)))

/**
 * Ends with a sentence when Node.js or git is missing or too old, and installs the packages when they are stale. Whoever only
 * wants to run Quillo needs a tenth of them, unless they have all already.
 */
export function preparePackages({ onlyToRun = false } = {}) {
  const [major = 0, minor = 0] = process.versions.node.split('.').map(Number)
  if (major < 20 || (major === 20 && minor < 19)) {
    fail(`Quillo needs Node.js 20.19 or newer; this is ${process.versions.node}.`)
  }
  if (spawnSync('git', ['--version']).status !== 0) fail('Quillo needs git, and no `git` was found on the PATH.')
  const hasAll = existsSync(join(root, 'node_modules/vitest'))
  if (packagesAreFresh() && (hasAll || onlyToRun)) return
  console.log('Installing the packages…')
  // npm names its own script when it started us, which also finds it where it isn't on the PATH.
  const npm = process.env.npm_execpath?.endsWith('.js') ? [process.execPath, process.env.npm_execpath] : ['npm']
  // With NODE_ENV=production npm would leave out what we build with.
  const which = onlyToRun && !hasAll ? '--omit=dev' : '--include=dev'
  const [command = 'npm', ...args] = [...npm, 'ci', which, '--loglevel=error']
  if (spawnSync(command, args, { cwd: root, stdio: 'inherit' }).status !== 0)
    fail('The packages could not be installed.')
}

/** npm leaves a copy of the lock file beside the packages it installed. */
function packagesAreFresh() {
  const installed = join(root, 'node_modules/.package-lock.json')
  return existsSync(installed) && statSync(installed).mtimeMs >= statSync(join(root, 'package-lock.json')).mtimeMs
}

/** @returns {Promise<string | undefined>} the program of an installed Chromium: as set, on the `PATH`, or in a usual place */
export async function findChromium() {
  const { chromium } = await import('playwright-core')
  const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome']
  return [
    process.env.QUILLMAP_CHROMIUM,
    ...(process.env.PATH ?? '').split(delimiter).flatMap((folder) => names.map((name) => join(folder, name))),
    '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
    '/Applications/Chromium.app/Contents/MacOS/Chromium',
    chromium.executablePath(),
  ].find((file) => file && existsSync(file))
}

/** Finds the programs that the desktop app's tests play a Mac's tools with, or installs them. */
export function prepareTools() {
  const missing = ['unzip', 'openssl'].filter((tool) => spawnSync(tool, ['-v'], { stdio: 'ignore' }).error)
  if (missing.length === 0) return
  if (process.getuid?.() === 0 && isDebian()) installPackages(...missing)
  else console.warn(`The tests of updates need ${missing.join(' and ')}.`)
}

/** Finds a Chromium for the browser tests, or installs one. */
export async function prepareChromium() {
  const found = await findChromium()
  if (found) return found
  console.log('Installing Chromium for the browser tests…')
  if (process.getuid?.() === 0 && isDebian()) {
    installPackages('chromium', 'procps')
    // What people get as the agents' browser, where the system has it: tests of that one are truer then.
    installPackages('chromium-headless-shell')
  }
  if (!(await findChromium())) {
    const installer = join(root, 'node_modules/playwright-core/cli.js')
    execFileSync(process.execPath, [installer, 'install', 'chromium'], { stdio: 'inherit' })
  }
  return (await findChromium()) ?? fail('No Chromium could be installed. Set QUILLMAP_CHROMIUM to the path of one.')
}

/** @param {string[]} names */
function installPackages(...names) {
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  spawnSync('apt-get', ['update', '--quiet'], { stdio: 'ignore' })
  spawnSync('apt-get', ['install', '--yes', '--quiet', ...names], { stdio: ['ignore', 'ignore', 'inherit'], env })
}

function isDebian() {
  const about = '/etc/os-release'
  return existsSync(about) && /^ID(_LIKE)?=.*\b(debian|ubuntu)\b/m.test(readFileSync(about, 'utf8'))
}

/**
 * @param {string} sentence
 * @returns {never}
 */
function fail(sentence) {
  console.error(sentence)
  process.exit(1)
}
