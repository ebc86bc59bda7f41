import { accessSync, constants, statSync } from 'node:fs'
import { delimiter, join } from 'node:path'

export function isInstalled(name: string): boolean {
  const endings = process.platform === 'win32' ? (process.env.PATHEXT ?? '.EXE;.CMD').split(';') : ['']
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean)
  return folders.some((folder) => endings.some((ending) => isProgram(join(folder, name + ending))))
}

function isProgram(file: string): boolean {
  try {
    accessSync(file, constants.X_OK)
    return statSync(file).isFile()
  } catch {
    return false
  }
}
