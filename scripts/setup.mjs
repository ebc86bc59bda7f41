// Prepares everything that the other scripts need. It uses only Node.js, so it works in a fresh clone.
import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync, readFileSync, statSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = dirname(dirname(fileURLToPath(import.meta.url)))

/**
 * Exits with a message if git is missing or Node.js is too old, and installs the packages if they are stale. With
 * `onlyToRun`, only the tenth that Quillo needs to run is installed, unless all packages are there already.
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
  // npm passes the path of its script to its child processes. This works even if npm isn't on the PATH.
  const npm = process.env.npm_execpath?.endsWith('.js') ? [process.execPath, process.env.npm_execpath] : ['npm']
  // With NODE_ENV=production, npm would leave out the packages for the build.
  const which = onlyToRun && !hasAll ? '--omit=dev' : '--include=dev'
  const [command = 'npm', ...args] = [...npm, 'ci', which, '--loglevel=error']
  if (spawnSync(command, args, { cwd: root, stdio: 'inherit' }).status !== 0)
    fail('The packages could not be installed.')
}

/** npm stores a copy of the lock file next to the installed packages. */
function packagesAreFresh() {
  const installed = join(root, 'node_modules/.package-lock.json')
  return existsSync(installed) && statSync(installed).mtimeMs >= statSync(join(root, 'package-lock.json')).mtimeMs
}

/** @returns {Promise<string | undefined>} the path of Chromium: as configured, on the `PATH`, or in a usual place */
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

/** Installs the programs with which the tests of the desktop app simulate the tools of a Mac, if they are missing. */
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
    // Users get this program as the agents' browser, so tests should use it if the system provides it.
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
