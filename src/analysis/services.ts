import type { ServiceCall } from '../../common/records/findings.ts'
import type { FunctionRef } from '../../common/records/map.ts'
import type { FileList } from '../packs/contract.ts'
import type { AnalysisConfig } from './config.ts'
import type { Run } from './run.ts'
import type { TableNames } from './tables.ts'

/** A container through which an application reaches its services. */
export interface ServiceRegistry {
  /** The file behind each service's name. */
  byName: ReadonlyMap<string, string>
  byFile: ReadonlyMap<string, string>
  /** Finds each call in a text: the service's name in group 1, the method in group 2. */
  call: RegExp
}

/** The registry that a repository's configuration names, read from the worktree; null without one. */
export function serviceRegistry(
  _repo: string,
  _config: Pick<AnalysisConfig, 'services'>,
  _files: FileList,
): ServiceRegistry | null {
  return null
}

/** The calls through the registry in a text, in its order. */
export function serviceCalls(_text: string, _registry: ServiceRegistry | null): Required<FunctionRef>[] {
  return []
}

/** The unchanged services that the change calls; draws the first of them with what their called methods do. */
export function followServices(_run: Run, _registry: ServiceRegistry | null, _tables: TableNames): ServiceCall[] {
  return []
}
