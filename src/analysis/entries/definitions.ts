import type { EntryDefinition, FunctionRef, Part } from '../../packs/contract.ts'
import { appliesTo, ENTRIES, languageOf } from '../../packs/registry.ts'
import type { RoutePaths } from './mounts.ts'

/** "Mutation.createOrder" for GraphQL, and "POST /orders/:id" for all others. */
export const entryKey = ({ api, root, field }: Pick<EntryDefinition, 'api' | 'root' | 'field'>): string =>
  api === 'graphql' ? `${root}.${field}` : `${root} ${field}`

/** Returns the entry points that a text defines, sorted by line. */
export function entryDefsOf(text: string, path: string): EntryDefinition[] {
  const { id } = languageOf(path)
  const found = new Map<string, EntryDefinition>()
  for (const definition of ENTRIES.filter((rule) => appliesTo(rule, id)).flatMap((rule) => rule.find(text, path))) {
    const key = `${definition.line} ${entryKey(definition)}`
    if (!found.has(key)) found.set(key, definition)
  }
  return [...found.values()].sort((a, b) => a.line - b.line)
}

/** A definition whose path is the one that clients request. `parts` are set if a class handles several routes. */
export type WholeDefinition = EntryDefinition & {
  parts?: readonly Part[]
  /** The function that handles it, or null for code within the route. By default, it is the one that `handler` names. */
  answers?: FunctionRef | null
  /** Set if the program was run to find the route, so that its path is certain. */
  isRun?: true
}

/** Returns definitions of a file with the full paths of its routes. */
export const wholeDefinitions = (
  path: string,
  declared: readonly EntryDefinition[],
  pathsOf: RoutePaths,
): WholeDefinition[] =>
  declared.flatMap((definition) =>
    definition.api === 'http' ? pathsOf(path, definition).map((route) => ({ ...definition, ...route })) : definition,
  )
