// Prepares everything that the other scripts need. It uses only Node.js, so it works in a fresh clone.
import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync, lstatSync, readFileSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = dirname(dirname(fileURLToPath(import.meta.url)))
const packages = join(root, 'node_modules')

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
  const hasAll = existsSync(join(packages, 'vitest'))
  if (lstatSync(packages, { throwIfNoEntry: false })?.isSymbolicLink()) {
    // `npm ci` would delete the packages of the checkout that the link leads to.
    if (hasAll || (onlyToRun && existsSync(join(packages, 'esbuild')))) return
    fail('node_modules is a link to a folder that lacks packages. Run `npm ci` there, or remove the link.')
  }
  if ((hasAll || onlyToRun) && packagesAreFresh(hasAll)) return
  console.log('Installing the packages…')
  // npm passes the path of its script to its child processes. This works even if npm isn't on the PATH.
  const npm = process.env.npm_execpath?.endsWith('.js') ? [process.execPath, process.env.npm_execpath] : ['npm']
  // With NODE_ENV=production, npm would leave out the packages for the build.
  const which = onlyToRun && !hasAll ? '--omit=dev' : '--include=dev'
  const [command = 'npm', ...args] = [...npm, 'ci', which, '--loglevel=error']
  if (spawnSync(command, args, { cwd: root, stdio: 'inherit' }).status !== 0)
    fail('The packages could not be installed.')
}

/**
 * Compares versions, since a fresh clone's lock file is newer than packages that were copied into it.
 *
 * @param {boolean} hasAll
 */
function packagesAreFresh(hasAll) {
  // npm lists the installed packages there, once it has installed all of them.
  const list = join(packages, '.package-lock.json')
  if (!existsSync(list)) return false
  const installed = JSON.parse(readFileSync(list, 'utf8')).packages
  const wanted = JSON.parse(readFileSync(join(root, 'package-lock.json'), 'utf8')).packages
  return Object.keys(wanted).every((path) => {
    const { version, dev, optional, devOptional } = wanted[path]
    const mayLack = path === '' || optional || devOptional || (dev && !hasAll)
    return installed[path] ? installed[path].version === version : mayLack
  })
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
    const installer = join(packages, 'playwright-core/cli.js')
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
