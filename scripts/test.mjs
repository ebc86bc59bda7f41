// `npm test`: runs all checks and tests, also on a new machine. Arguments are passed to vitest.
import { spawnSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { check } from './check.mjs'
import { prepareChromium, preparePackages, prepareTools, root } from './setup.mjs'

preparePackages()
prepareTools()
process.env.QUILLMAP_CHROMIUM = await prepareChromium()

const checks = await check()
const tests = runTests(process.argv.slice(2))
const failed = checks.failed + tests.failed
if (tests.names.length > 0) console.log(`\nFailed:\n${tests.names.map((name) => `  ${name}`).join('\n')}`)
console.log(`\n${checks.passed + tests.passed} passed, ${failed} failed`)
process.exitCode = failed ? 1 : 0

/**
 * @param {string[]} args
 * @returns {{ passed: number, failed: number, names: string[] }}
 */
function runTests(args) {
  const folder = mkdtempSync(join(tmpdir(), 'quillmap-results-'))
  try {
    const results = join(folder, 'results.json')
    const vitest = join(root, 'node_modules/vitest/vitest.mjs')
    const reporters = ['--reporter=default', '--reporter=json', `--outputFile=${results}`]
    const { status } = spawnSync(process.execPath, [vitest, 'run', ...reporters, ...args], {
      cwd: root,
      stdio: 'inherit',
    })
    const { numPassedTests: passed, numFailedTests: failed, testResults } = JSON.parse(readFileSync(results, 'utf8'))
    // A file that couldn't be loaded, or an error outside of any test, fails the run without a failed test.
    return { passed, failed: status === 0 ? 0 : Math.max(1, failed), names: testResults.flatMap(failedIn) }
  } catch {
    return { passed: 0, failed: 1, names: [] }
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

/**
 * Returns the names of a file's failed tests, or its path if it couldn't be loaded. They are repeated at the end,
 * because the test runner prints them far above.
 *
 * @param {{ name: string, status: string, assertionResults: { status: string, fullName: string }[] }} file
 */
function failedIn({ name, status, assertionResults }) {
  const file = relative(root, name)
  const failed = assertionResults.filter((test) => test.status === 'failed').map((test) => `${file}: ${test.fullName}`)
  return failed.length === 0 && status === 'failed' ? [file] : failed
}
