import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { scratchFolder } from './scratch.ts'

export interface Call {
  args: string[]
  cwd: string
}

let folder: string | undefined

/**
 * Puts a mock program with this name first on the `PATH` for the rest of the test file. `script` is the JavaScript that
 * it runs in Node.js. Returns a function that lists its calls.
 */
export function playProgram(name: string, script = ''): () => Call[] {
  if (!folder) {
    folder = scratchFolder()
    process.env.PATH = folder + delimiter + process.env.PATH
  }
  const log = join(folder, `${name}.log`)
  const note = `JSON.stringify({ args: process.argv.slice(2), cwd: process.cwd() }) + '\\n'`
  const file = join(folder, name)
  // Node.js runs a file without an extension as CommonJS, unless a `package.json` says otherwise.
  writeFileSync(
    file,
    `#!${process.execPath}\nrequire('node:fs').appendFileSync(${JSON.stringify(log)}, ${note})\n${script}\n`,
  )
  chmodSync(file, 0o755)
  return () =>
    existsSync(log)
      ? readFileSync(log, 'utf8')
          .split('\n')
          .filter(Boolean)
          .map((line) => JSON.parse(line) as Call)
      : []
}
