// `npm run check`: checks types, lint, import rules and unused code in parallel. Fast enough for every save.
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { preparePackages, root } from './setup.mjs'

const CHECKS = {
  'types of the engine': ['tsc', '-p', '.'],
  'types of the page': ['tsc', '-p', 'ui'],
  "types of the page's tests": ['tsc', '-p', 'ui/tsconfig.test.json'],
  'types of the desktop app': ['tsc', '-p', 'desktop'],
  'format and lint': ['biome', 'check', '--error-on-warnings'],
  'layers and import cycles': [
    'depcruise',
    '--config',
    '.dependency-cruiser.cjs',
    'bin',
    'common',
    'src',
    'ui',
    'desktop',
    'test',
    'scripts',
  ],
  'unused code': ['knip', '--no-progress'],
}

/** Runs all checks, and prints the output of those that fail. */
export async function check() {
  const results = await Promise.all(Object.entries(CHECKS).map(([name, command]) => run(name, command)))
  for (const { name, output } of results.filter((result) => !result.ok)) console.error(`\n✗ ${name}\n${output.trim()}`)
  const passed = results.filter((result) => result.ok).length
  return { passed, failed: results.length - passed }
}

/**
 * @param {string} name
 * @param {string[]} command
 * @returns {Promise<{ name: string, ok: boolean, output: string }>}
 */
function run(name, [program = '', ...args]) {
  return new Promise((resolve) => {
    const child = spawn(join(root, 'node_modules/.bin', program), args, {
      cwd: root,
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    let output = ''
    for (const stream of [child.stdout, child.stderr]) stream.setEncoding('utf8').on('data', (text) => (output += text))
    child.on('error', (error) => resolve({ name, ok: false, output: error.message }))
    child.on('close', (code) => resolve({ name, ok: code === 0, output }))
  })
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  preparePackages()
  const { passed, failed } = await check()
  console.log(`${passed} passed, ${failed} failed`)
  process.exitCode = failed ? 1 : 0
}
