import { existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { writeWhole } from '../../base/files/whole-file.ts'
import { home, PKG_ROOT } from '../../base/state/home.ts'

export const SELF_PATH = join(PKG_ROOT, 'dist/bin/quillmap.js')

/** Whether this process is Electron, which runs a script only if `ELECTRON_RUN_AS_NODE` is set. */
export const isDesktopProgram = (): boolean => 'electron' in process.versions

/**
 * Returns a path of the running program that outlasts its updates: Homebrew deletes the folder of the old version, but
 * keeps a link to the current one.
 */
export function lastingProgram(program = process.execPath): string {
  const link = program.replace(/\/Cellar\/([^/]+)\/[^/]+\//, '/opt/$1/')
  return existsSync(link) ? link : program
}

/** Returns the shell command that runs this installation, regardless of the search path. */
export function selfCommand({
  runtime = lastingProgram(),
  program = SELF_PATH,
  isDesktop = isDesktopProgram(),
} = {}): string {
  const command = `${quote(runtime)} ${quote(program)}`
  // Otherwise, Electron would open a second window.
  return isDesktop ? `ELECTRON_RUN_AS_NODE=1 ${command}` : command
}

/**
 * Writes the command that agents are told to run. Called at each start, since Quillo may have moved. Throws if it can't
 * be written.
 */
export function installCli(): void {
  mkdirSync(home('bin'), { recursive: true })
  writeWhole(home('bin', 'quillmap'), `#!/bin/sh\nexec env ${selfCommand()} "$@"\n`, 0o755)
}

/** Quotes a text for a shell. */
export function quote(text: string): string {
  return /^[\w./-]+$/.test(text) ? text : `'${text.replaceAll("'", "'\\''")}'`
}
