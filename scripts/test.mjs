// `npm test`: proves the whole project on a fresh machine. Arguments go to the test runner and narrow what it runs.
import { spawnSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { check } from './check.mjs'
import { prepareChromium, preparePackages, root } from './setup.mjs'

preparePackages()
process.env.QUILLMAP_CHROMIUM = await prepareChromium()

const checks = await check()
const tests = runTests(process.argv.slice(2))
const failed = checks.failed + tests.failed
console.log(`\n${checks.passed + tests.passed} passed, ${failed} failed`)
process.exitCode = failed ? 1 : 0

/** @param {string[]} args */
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
    const { numPassedTests: passed, numFailedTests: failed } = JSON.parse(readFileSync(results, 'utf8'))
    // A file that could not be loaded, or an error outside any test, fails the run without a failed test.
    return { passed, failed: status === 0 ? 0 : Math.max(1, failed) }
  } catch {
    return { passed: 0, failed: 1 }
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}
