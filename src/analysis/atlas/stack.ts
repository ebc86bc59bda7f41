import type { Atlas } from '../../../common/records/atlas.ts'

type Read = (path: string) => string

/** The technologies of a repository, each with what gave it away. */
export function stackOf(_paths: readonly string[], _read: Read): Atlas['stack'] {
  return []
}

export function languagesOf(_paths: readonly string[]): Atlas['languages'] {
  return []
}

export function graphqlOf(_paths: readonly string[], _read: Read): Atlas['graphql'] {
  return { queries: [], mutations: [], subscriptions: [], types: 0, files: [] }
}
