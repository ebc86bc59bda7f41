import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join, sep } from 'node:path'
import { fileURLToPath } from 'node:url'

/** The folder the program is installed in: the nearest one upwards that holds its manifest, else the file system's root. */
export const PKG_ROOT = packageRoot(dirname(fileURLToPath(import.meta.url)))

// What macOS asks the person about before a program may read it, iCloud folders and other volumes included.
const GUARDED_AT_HOME = ['Desktop', 'Documents', 'Downloads', 'Library', 'Pictures', 'Movies', 'Music', 'Public']

/** The path of a file or folder in the state folder; without parts, the state folder itself. */
export function home(...parts: string[]): string {
  return join(process.env.QUILLMAP_HOME || join(homedir(), '.quillmap'), ...parts)
}

/** The command agents are told to run; it needs no entry on their search path. */
export function cli(): string {
  const launcher = home('bin', 'quillmap')
  const atHome = homedir() + sep
  return launcher.startsWith(atHome) ? `~/${launcher.slice(atHome.length)}` : launcher
}

/** Whether macOS may ask the person for permission before this folder is read; the path is compared as given. */
export function guarded(folder: string): boolean {
  const guards = [...GUARDED_AT_HOME.map((name) => join(homedir(), name)), '/Volumes']
  return guards.some((guard) => folder === guard || folder.startsWith(guard + sep))
}

/** The first folder from `start` upwards that holds the program's manifest, else the root. */
export function packageRoot(start: string): string {
  let folder = start
  while (!existsSync(join(folder, 'package.json')) && dirname(folder) !== folder) folder = dirname(folder)
  return folder
}
