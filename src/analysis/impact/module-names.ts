import { basename, dirname, extname } from 'node:path/posix'
import { languageOf } from '../../packs/registry.ts'

/** What an import calls a file: its own name, or that of its folder when it stands for that. */
export function importName(path: string): string {
  const name = basename(path, extname(path))
  if (name !== 'index' && name !== '__init__') return name
  return (
    dirname(path)
      .split('/')
      .findLast((folder) => !/^(?:src|lib|dist|\.)$/.test(folder)) ?? ''
  )
}

/** The folder whose files use each other's names without an import, in languages that import whole folders. */
export const packageOf = (path: string): string | undefined => (languageOf(path).links ? dirname(path) : undefined)
