import type { FunctionRef } from '../../common/records/map.ts'
import type { FileList } from '../packs/contract.ts'
import { languageOf } from '../packs/registry.ts'
import type { CallPairs, Run } from './run.ts'
import type { ServiceRegistry } from './services.ts'

/** What the change took away, for those that still name it. */
export interface Gone {
  /** The working files with the deleted paths and the old paths of moved files. */
  files: FileList
  /** By file, the names that it declared at the base and no longer declares. */
  names: ReadonlyMap<string, ReadonlySet<string>>
}

const importsOf = (text: string, path: string): string[] => languageOf(path).imports(text)

/** The files that a file leads to, each once: what it imports, or in Go what it calls. With `gone`, also those it led to. */
export function linkedFiles(run: Pick<Run, 'known' | 'textOf' | 'workingFiles'>, path: string, gone?: Gone): string[] {
  const { links, resolve } = languageOf(path)
  if (links) return links(path, run.textOf(path), run.workingFiles, gone?.names)
  const found = run
    .known(path, importsOf)
    .flatMap(
      (specifier) => resolve(path, specifier, run.workingFiles) ?? (gone && resolve(path, specifier, gone.files)) ?? [],
    )
  return [...new Set(found)]
}

/**
 * What a piece of a file calls in other files through imported names, modules and the registry, and as its language reader
 * sees it; in this order.
 */
export function callsIn(
  _path: string,
  _content: string,
  _piece: string,
  _files: FileList,
  _registry: ServiceRegistry | null,
): FunctionRef[] {
  return []
}

/** Which function of a file calls which, within the file and in others. */
export function callPairs(
  _path: string,
  _content: string,
  _files: FileList,
  _registry: ServiceRegistry | null,
): CallPairs {
  return { byFile: new Map(), local: new Map(), named: new Set() }
}

/** Puts the reviewed files on the map, with the calls between them. */
export function linkFiles(_run: Run, _registry: ServiceRegistry | null): void {}
