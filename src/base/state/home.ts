import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join, sep } from 'node:path'
import { fileURLToPath } from 'node:url'

/** The folder in which Quillo is installed. */
export const PKG_ROOT = packageRoot(dirname(fileURLToPath(import.meta.url)))

// macOS asks the user before a program may read these folders. iCloud Drive is in `Library`.
const GUARDED_AT_HOME = ['Desktop', 'Documents', 'Downloads', 'Library', 'Pictures', 'Movies', 'Music', 'Public']

/** Returns a path in the state folder. */
export function home(...parts: string[]): string {
  return join(process.env.QUILLMAP_HOME || join(homedir(), '.quillmap'), ...parts)
}

/** Returns the command that agents are told to run. It needn't be on their search path. */
export function cli(): string {
  const launcher = home('bin', 'quillmap')
  const atHome = homedir() + sep
  return launcher.startsWith(atHome) ? `~/${launcher.slice(atHome.length)}` : launcher
}

/** Whether macOS may ask the user for permission when this folder is read. Doesn't resolve symbolic links. */
export function guarded(folder: string): boolean {
  const guards = [...GUARDED_AT_HOME.map((name) => join(homedir(), name)), '/Volumes']
  return guards.some((guard) => folder === guard || folder.startsWith(guard + sep))
}

/** Returns the nearest folder with a `package.json`, from `start` upwards, or else the root. */
export function packageRoot(start: string): string {
  let folder = start
  while (!existsSync(join(folder, 'package.json')) && dirname(folder) !== folder) folder = dirname(folder)
  return folder
}
