import { extname } from 'node:path'
import { realPath } from '../files/paths.ts'
import { startProgram } from './programs.ts'

const OPENERS: Partial<Record<NodeJS.Platform, string>> = { darwin: 'open', win32: 'explorer' }

/** Opens a file, folder or URL. Errors are ignored. */
export function openWithSystem(target: string): void {
  // A leading hyphen would make it an option.
  startProgram(OPENERS[process.platform] ?? 'xdg-open', [target.startsWith('-') ? `./${target}` : target])
}

/** On macOS, a folder with an extension may be an app, so it is selected in its parent folder instead of opened. */
export function openFolder(folder: string): void {
  if (process.platform === 'darwin' && extname(realPath(folder))) startProgram('open', ['-R', folder])
  else openWithSystem(folder)
}
