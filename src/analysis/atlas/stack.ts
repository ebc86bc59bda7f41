import type { Atlas, StackEntry } from '../../../common/records/atlas.ts'
import type { LanguageId } from '../../../common/records/profile.ts'
import type { FindIn } from '../../git/files/committed-files.ts'
import { isSchemaFile, sdlFields, typeCount } from '../../packs/graphql.ts'
import { LANGUAGES, LIBRARIES, MARKERS } from '../../packs/registry.ts'
import { EXPLAINS } from '../../packs/shared/project.ts'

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
// Other databases have none of these types.
const POSTGRES = /\b(?:(?:BIG|SMALL)?SERIAL|TIMESTAMPTZ|JSONB|BYTEA)\b/i
// Projects that tests and generators copy.
const COPIED = /(?:^|\/)(?:fixtures|templates)\//

export function stackOf(all: readonly string[], find: FindIn): Atlas['stack'] {
  const paths = all.filter((path) => !EXPLAINS.test(path) && !COPIED.test(path))
  const stack = new Map<string, StackEntry>()
  for (const entry of [...fromManifests(paths, find), ...fromMarkers(paths), ...databaseOf(paths, find)])
    if (!stack.has(entry.name)) stack.set(entry.name, entry)
  return [...stack.values()]
}

function fromManifests(paths: readonly string[], find: FindIn): StackEntry[] {
  const packages = paths.filter((path) => /(?:^|\/)package\.json$/.test(path))
  const inPackages = find(packages, 'packages', packagesIn).flatMap((found, at) =>
    found.flatMap(([name, version]) => entryOf('typescript', name, `${packages[at]}: ${name}@${version}`)),
  )
  const inOthers = LANGUAGES.flatMap(({ id, manifests }) => {
    const files = manifests ? paths.filter((path) => manifests.files.test(path)) : []
    return find(files, `dependencies ${id}`, (text) => manifests!.dependencies(text)).flatMap((names, at) =>
      names.flatMap((name) => entryOf(id, name, `${files[at]}: ${name}`)),
    )
  })
  return [...inPackages, ...inOthers]
}

function entryOf(language: LanguageId, dependency: string, evidence: string): StackEntry[] {
  const library = LIBRARIES[language].get(dependency)
  return library ? [{ name: library[0], kind: library[1], evidence }] : []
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
    return evidence ? [{ name, kind, evidence }] : []
  })

function databaseOf(paths: readonly string[], find: FindIn): StackEntry[] {
  const schema = paths.find((path) => path.endsWith('schema.prisma'))
  if (schema) {
    const [name] = find([schema], 'provider', (text) => PROVIDERS[PROVIDER.exec(text)?.[1] ?? ''] ?? '')
    return name ? [{ name, kind: 'database', evidence: schema }] : []
  }
  if (!paths.some((path) => MIGRATION.test(path))) return []
  const isPostgres = find(
    paths.filter((path) => path.endsWith('.sql')),
    'is for PostgreSQL',
    (text) => POSTGRES.test(text),
  ).includes(true)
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

export function graphqlOf(paths: readonly string[], find: FindIn): Atlas['graphql'] {
  const files = paths.filter(isSchemaFile)
  const schemas = find(files, 'GraphQL', (text) => ({ fields: [...sdlFields(text)], types: typeCount(text) }))
  const fields = schemas.flatMap((schema, at) =>
    schema.fields.map(([line, { root, field }]) => ({ root, found: { name: field, file: files[at]!, line } })),
  )
  const of = (wanted: string) => fields.flatMap(({ root, found }) => (root === wanted ? found : []))
  return {
    queries: of('Query'),
    mutations: of('Mutation'),
    subscriptions: of('Subscription'),
    types: schemas.reduce((sum, { types }) => sum + types, 0),
    files,
  }
}
