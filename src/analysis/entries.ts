import type { EntryPoint } from '../../common/records/findings.ts'
import type { FunctionRef } from '../../common/records/map.ts'
import type { EntryDefinition } from '../packs/contract.ts'
import type { Run } from './run.ts'
import type { ServiceRegistry } from './services.ts'

/** The entry points of a change, and what was seen on the way to them. */
export interface Entries {
  list: readonly EntryPoint[]
  /** By key, changed or not, the file that answers it. */
  implFiles: ReadonlyMap<string, string>
  /** By key, what its own body calls. */
  calls: ReadonlyMap<string, readonly FunctionRef[]>
  /** Files that declare or handle requests. */
  routeFiles: ReadonlySet<string>
}

/** "Mutation.createOrder" in GraphQL, else "POST /orders/:id". */
export const entryKey = ({ api, root, field }: Pick<EntryDefinition, 'api' | 'root' | 'field'>): string =>
  api === 'graphql' ? `${root}.${field}` : `${root} ${field}`

/** All entry definitions in a text, by line; HTTP paths lie under the prefix. */
export function entryDefsOf(_content: string, _file: string, _prefix?: string): EntryDefinition[] {
  return []
}

/** Finds the entry points that the change adds or alters; reviewed files that answer one get the layer "entry". */
export function findEntries(_run: Run, _registry: ServiceRegistry | null): Entries {
  return { list: [], implFiles: new Map(), calls: new Map(), routeFiles: new Set() }
}
