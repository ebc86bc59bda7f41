import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { writeWhole } from '../../base/files/whole-file.ts'
import { home, PKG_ROOT } from '../../base/state/home.ts'

/** The script of the command line. */
export const SELF_PATH = join(PKG_ROOT, 'dist/bin/quillmap.js')

/** Whether this process is the desktop app's program, which runs a script only when told so by its environment. */
export const isDesktopProgram = (): boolean => 'electron' in process.versions

/** What a hook or a person types to run this very installation, whatever their search path is. */
export function selfCommand({
  runtime = process.execPath,
  program = SELF_PATH,
  isDesktop = isDesktopProgram(),
} = {}): string {
  const command = `${quote(runtime)} ${quote(program)}`
  // The desktop app's own program would otherwise open a second window.
  return isDesktop ? `ELECTRON_RUN_AS_NODE=1 ${command}` : command
}

/** Writes the command that agents are told to run, so that it follows the program when that moves; throws when it can't. */
export function installCli(): void {
  mkdirSync(home('bin'), { recursive: true })
  writeWhole(home('bin', 'quillmap'), `#!/bin/sh\nexec env ${selfCommand()} "$@"\n`, 0o755)
}

/** The text as one word of a shell's command line. */
export function quote(text: string): string {
  return /^[\w./-]+$/.test(text) ? text : `'${text.replaceAll("'", "'\\''")}'`
}
