import { extname } from 'node:path'
import { realPath } from '../files/paths.ts'
import { startProgram } from './programs.ts'

const OPENERS: Partial<Record<NodeJS.Platform, string>> = { darwin: 'open', win32: 'explorer' }

/** Opens a file, folder or web address in the program the person's system has for it; the outcome is ignored. */
export function openWithSystem(target: string): void {
  // The openers would take a name that begins with a hyphen for one of their options.
  startProgram(OPENERS[process.platform] ?? 'xdg-open', [target.startsWith('-') ? `./${target}` : target])
}

/** Shows a folder's files. On macOS one whose name has an ending may be a program: it's shown in its own folder instead. */
export function openFolder(folder: string): void {
  if (process.platform === 'darwin' && extname(realPath(folder))) startProgram('open', ['-R', folder])
  else openWithSystem(folder)
}
