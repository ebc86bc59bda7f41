import type { Atlas, StackEntry, StackKind } from '../../../common/records/atlas.ts'
import { LANGUAGES, LIBRARIES, MARKERS } from '../../packs/registry.ts'
import { isSchemaFile, sdlFields, typeCount } from '../../packs/shared/graphql.ts'

type Read = (path: string) => string

const NAMES: readonly [extensions: string, name: string][] = [
  ['ts tsx', 'TypeScript'],
  ['js jsx mjs cjs', 'JavaScript'],
  ['py', 'Python'],
  ['rb', 'Ruby'],
  ['go', 'Go'],
  ['sql', 'SQL'],
  ['graphql gql', 'GraphQL'],
  ['prisma', 'Prisma'],
  ['java', 'Java'],
  ['kt', 'Kotlin'],
  ['rs', 'Rust'],
  ['php', 'PHP'],
  ['cs', 'C#'],
]
const LANGUAGE_OF = new Map(NAMES.flatMap(([extensions, name]) => extensions.split(' ').map((each) => [each, name])))

const PROVIDER = /provider\s*=\s*"(postgresql|mysql|sqlite|mongodb|sqlserver|cockroachdb)"/
const PROVIDERS: Readonly<Record<string, string>> = {
  postgresql: 'PostgreSQL',
  mysql: 'MySQL',
  sqlite: 'SQLite',
  mongodb: 'MongoDB',
  sqlserver: 'SQL Server',
  cockroachdb: 'CockroachDB',
}
const MIGRATION = /migrations?\/.*\.sql$/
const POSTGRES = /SERIAL|"\w+"\s+TEXT|TIMESTAMPTZ|JSONB/i

/** The technologies of a repository, each with what gave it away. */
export function stackOf(paths: readonly string[], read: Read): Atlas['stack'] {
  const stack = new Map<string, StackEntry>()
  for (const entry of [...fromManifests(paths, read), ...fromMarkers(paths), ...databaseOf(paths, read)])
    if (!stack.has(entry.name)) stack.set(entry.name, entry)
  return [...stack.values()]
}

function fromManifests(paths: readonly string[], read: Read): StackEntry[] {
  const inPackages = paths
    .filter((path) => /(?:^|\/)package\.json$/.test(path))
    .flatMap((path) =>
      packagesIn(read(path)).map(([name, version]) => ({ name, evidence: `${path}: ${name}@${version}` })),
    )
  const inOthers = LANGUAGES.flatMap(({ manifests }) =>
    manifests
      ? paths
          .filter((path) => manifests.files.test(path))
          .flatMap((path) => manifests.dependencies(read(path)).map((name) => ({ name, evidence: `${path}: ${name}` })))
      : [],
  )
  return [...inPackages, ...inOthers].flatMap(({ name, evidence }) => {
    const [title, kind] = LIBRARIES[name] ?? []
    return title ? [{ name: title, kind: kind as StackKind, evidence }] : []
  })
}

function packagesIn(manifest: string): [name: string, version: unknown][] {
  try {
    const { dependencies, devDependencies } = JSON.parse(manifest)
    return Object.entries({ ...dependencies, ...devDependencies })
  } catch {
    return []
  }
}

const fromMarkers = (paths: readonly string[]): StackEntry[] =>
  MARKERS.flatMap(([marker, name, kind]) => {
    const evidence = paths.find((path) => marker.test(path))
    return evidence ? [{ name, kind: kind as StackKind, evidence }] : []
  })

function databaseOf(paths: readonly string[], read: Read): StackEntry[] {
  const schema = paths.find((path) => path.endsWith('schema.prisma'))
  if (schema) {
    const name = PROVIDERS[PROVIDER.exec(read(schema))?.[1] ?? '']
    return name ? [{ name, kind: 'database', evidence: schema }] : []
  }
  const isPostgres =
    paths.some((path) => MIGRATION.test(path)) &&
    paths.some((path) => path.endsWith('.sql') && POSTGRES.test(read(path)))
  return isPostgres ? [{ name: 'PostgreSQL', kind: 'database', evidence: 'SQL migrations' }] : []
}

export function languagesOf(paths: readonly string[]): Atlas['languages'] {
  const counts = new Map<string, number>()
  for (const path of paths) {
    const name = LANGUAGE_OF.get(/\.(\w+)$/.exec(path)?.[1] ?? '')
    if (name) counts.set(name, (counts.get(name) ?? 0) + 1)
  }
  return Array.from(counts, ([name, files]) => ({ name, files })).sort((a, b) => b.files - a.files)
}

export function graphqlOf(paths: readonly string[], read: Read): Atlas['graphql'] {
  const schemas = paths.filter(isSchemaFile).map((path) => ({ path, text: read(path) }))
  const fields = schemas.flatMap(({ path, text }) =>
    Array.from(sdlFields(text), ([line, { root, field }]) => ({ root, found: { name: field, file: path, line } })),
  )
  const of = (wanted: string) => fields.flatMap(({ root, found }) => (root === wanted ? found : []))
  return {
    queries: of('Query'),
    mutations: of('Mutation'),
    subscriptions: of('Subscription'),
    types: schemas.reduce((sum, { text }) => sum + typeCount(text), 0),
    files: schemas.map(({ path }) => path),
  }
}
