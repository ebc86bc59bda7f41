import { basename, dirname, extname } from 'node:path/posix'
import { languageOf } from '../../packs/registry.ts'

/** Returns the name under which a file is imported: its own or, for an index file, that of its folder. */
export function importName(path: string): string {
  const name = basename(path, extname(path))
  if (name !== 'index' && name !== '__init__') return name
  return (
    dirname(path)
      .split('/')
      .findLast((folder) => !/^(?:src|lib|dist|\.)$/.test(folder)) ?? ''
  )
}

/** Returns the folder whose files use each other's names without imports, as in Go; undefined in other languages. */
export const packageOf = (path: string): string | undefined => (languageOf(path).links ? dirname(path) : undefined)
