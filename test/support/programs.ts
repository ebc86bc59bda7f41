import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { scratchFolder } from './scratch.ts'

export interface Call {
  args: string[]
  cwd: string
}

let folder: string | undefined

/**
 * Puts a program of this name first on the `PATH` for the rest of the test file: it plays `gh`, an agent or an editor.
 * `script` is what it does then, in JavaScript for Node. Gives a function that tells how it was called.
 */
export function playProgram(name: string, script = ''): () => Call[] {
  if (!folder) {
    folder = scratchFolder()
    process.env.PATH = folder + delimiter + process.env.PATH
  }
  const log = join(folder, `${name}.log`)
  const note = `JSON.stringify({ args: process.argv.slice(2), cwd: process.cwd() }) + '\\n'`
  const file = join(folder, name)
  // Without an ending and outside any package, Node reads it as CommonJS.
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
