import type { FileList } from '../packs/contract.ts'

/** The path prefix under which each router file is mounted, outermost first. */
export function mountPrefixes(_repo: string, _files: FileList): ReadonlyMap<string, string> {
  return new Map()
}
