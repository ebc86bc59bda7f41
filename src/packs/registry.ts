// The only module that lists languages and frameworks. To support another one, write its pack and add it to `PACKS`.
import type { LanguageId } from '../../common/records/profile.ts'
import type { Concern, ConcernVariant, Declared, FileList, LanguageReader, Layer, OpRule, Pack } from './contract.ts'
import { beego } from './go/api/beego.ts'
import { goRoutes } from './go/api/routes.ts'
import { goSwagger } from './go/api/swagger.ts'
import { goConventions } from './go/conventions.ts'
import { gorm } from './go/data/gorm.ts'
import { goSql } from './go/data/sql.ts'
import { sqlc } from './go/data/sqlc.ts'
import { xorm } from './go/data/xorm.ts'
import { goQueues } from './go/jobs/queues.ts'
import { goReader } from './go/language.ts'
import { goProgram } from './go/program/routes.ts'
import { goStdlib } from './go/stdlib.ts'
import { graphql } from './graphql.ts'
import type { ProgramReader } from './program/routes.ts'
import { pythonFrameworks } from './python/api/frameworks.ts'
import { pythonConventions } from './python/conventions.ts'
import { alembic } from './python/data/alembic.ts'
import { djangoOrm } from './python/data/django.ts'
import { sqlalchemy } from './python/data/sqlalchemy.ts'
import { celery } from './python/jobs/celery.ts'
import { pythonProgram } from './python/program/routes.ts'
import { pythonReader } from './python/reader.ts'
import { pythonStdlib } from './python/stdlib.ts'
import { effects } from './shared/effects.ts'
import { DATA, project } from './shared/project.ts'
import { sql } from './shared/sql.ts'
import { adonis } from './typescript/api/adonis.ts'
import { astro } from './typescript/api/astro.ts'
import { bun } from './typescript/api/bun.ts'
import { effect } from './typescript/api/effect.ts'
import { express } from './typescript/api/express.ts'
import { fastify } from './typescript/api/fastify.ts'
import { fileRouters } from './typescript/api/file-routers.ts'
import { medusa } from './typescript/api/medusa.ts'
import { nest } from './typescript/api/nest.ts'
import { nextjs } from './typescript/api/nextjs.ts'
import { orpc } from './typescript/api/orpc.ts'
import { remix } from './typescript/api/remix.ts'
import { sails } from './typescript/api/sails.ts'
import { tanstack } from './typescript/api/tanstack.ts'
import { trpc } from './typescript/api/trpc.ts'
import { tsRest } from './typescript/api/ts-rest.ts'
import { typescriptConventions } from './typescript/conventions.ts'
import { drivers } from './typescript/data/drivers.ts'
import { drizzle } from './typescript/data/drizzle.ts'
import { knex } from './typescript/data/knex.ts'
import { kysely } from './typescript/data/kysely.ts'
import { mongodb } from './typescript/data/mongodb.ts'
import { prisma } from './typescript/data/prisma.ts'
import { sequelize } from './typescript/data/sequelize.ts'
import { supabase } from './typescript/data/supabase.ts'
import { typeorm } from './typescript/data/typeorm.ts'
import { typescriptQueues } from './typescript/jobs/queues.ts'
import { libraries } from './typescript/libraries.ts'
import { node } from './typescript/node.ts'
import { nodeEnv } from './typescript/node-env.ts'
import { typescriptProgram } from './typescript/program/routes.ts'
import { typescriptReader } from './typescript/reader.ts'
import { react } from './typescript/ui/react.ts'

/** @public */
export { lineAt } from './contract.ts'

export const READERS: Readonly<Record<LanguageId, LanguageReader>> = {
  typescript: typescriptReader,
  python: pythonReader,
  go: goReader,
}
export const LANGUAGES = Object.values(READERS)

/** Readers for routes that programs add while they run. */
export const PROGRAMS: Partial<Record<LanguageId, ProgramReader>> = {
  typescript: typescriptProgram,
  python: pythonProgram,
  go: goProgram,
}

export const perLanguage = <T>(make: (id: LanguageId) => T): Readonly<Record<LanguageId, T>> =>
  Object.fromEntries(LANGUAGES.map(({ id }) => [id, make(id)])) as Record<LanguageId, T>

/** Earlier packs take precedence. */
export const PACKS: readonly Pack[] = [
  project,
  prisma,
  sql,
  knex,
  typeorm,
  mongodb,
  sequelize,
  node,
  effects,
  nodeEnv,
  graphql,
  typescriptConventions,
  libraries,
  express,
  fastify,
  nest,
  nextjs,
  remix,
  trpc,
  drivers,
  react,
  drizzle,
  kysely,
  supabase,
  typescriptQueues,
  fileRouters,
  tsRest,
  effect,
  astro,
  medusa,
  tanstack,
  orpc,
  adonis,
  bun,
  sails,
  pythonFrameworks,
  sqlalchemy,
  alembic,
  djangoOrm,
  pythonStdlib,
  pythonConventions,
  celery,
  goRoutes,
  beego,
  goSwagger,
  goSql,
  gorm,
  xorm,
  sqlc,
  goQueues,
  goStdlib,
  goConventions,
]

/** Without `language`, it applies to all. */
export type Tagged<T> = T & { readonly language?: LanguageId }

/** Finds nothing: data files contain no code, but may be very long. */
const dataReader: LanguageReader = {
  ...typescriptReader,
  functions: () => [],
  allFunctions: undefined,
  declarations: () => [],
  shared: undefined,
  imports: () => [],
  valueImports: () => [],
  namedImports: () => new Map(),
  moduleImports: () => new Map(),
  importedFrom: () => undefined,
  given: undefined,
  types: undefined,
  pureTypes: undefined,
  creates: undefined,
}

/** Files of other languages are read as JavaScript. */
export const languageOf = (path: string): LanguageReader =>
  LANGUAGES.find(({ files }) => files.test(path)) ?? (DATA.test(path) ? dataReader : typescriptReader)

export function functionsOf(text: string, path: string): Declared[] {
  const { functions, allFunctions = functions } = languageOf(path)
  return allFunctions(text)
}

export function fileNamed(path: string, specifier: string, files: FileList): string | undefined {
  const { resolve, resolveInherited } = languageOf(path)
  return resolve(path, specifier, files) ?? resolveInherited?.(path, specifier, files)
}

export const appliesTo = ({ language }: { readonly language?: LanguageId }, id: LanguageId): boolean =>
  !language || language === id

/** Returns shallow copies, with the language of their pack. */
function collect<T extends object>(of: (pack: Pack) => readonly T[] | T | undefined): Tagged<T>[] {
  return PACKS.flatMap((pack) => {
    const language = LANGUAGES.find(({ id }) => pack.id.startsWith(`${id}/`))?.id
    return [of(pack) ?? []].flat().map((item) => ({ ...(item as T), ...(language && { language }) }))
  })
}

export const LAYERS = PACKS.flatMap(({ layers = [] }) => layers)
export const MARKERS = PACKS.flatMap(({ markers = [] }) => markers)
export const GENERATORS = PACKS.flatMap(({ generated }) => generated ?? [])
export const SCHEMAS = PACKS.flatMap(({ schema }) => schema ?? [])
export const ENTRIES = collect<{ find: NonNullable<Pack['entries']> }>(({ entries }) => entries && { find: entries })
export const ENTRY_GREPS = collect(({ entriesEre }) => (entriesEre ? { ere: entriesEre } : undefined))
export const MOUNTS = collect(({ mounts }) => mounts)
export const INSTANCES = collect(({ instances }) => instances)

const ROLE_ORDER: readonly Layer[] = ['entry', 'data', 'service', 'ui']
export const ROLES = collect(({ roles }) => roles).sort(
  (a, b) => ROLE_ORDER.indexOf(a.layer) - ROLE_ORDER.indexOf(b.layer),
)

const librariesFor = (id: LanguageId) =>
  new Map(
    PACKS.filter((pack) => pack.id.startsWith(`${id}/`) || pack.id.startsWith('shared/')).flatMap(
      ({ libraries = {} }) => Object.entries(libraries),
    ),
  )

/** By language, then by name in a manifest: `postgres` is a package for JavaScript, but an option in Python projects. */
export const LIBRARIES = perLanguage(librariesFor)

export const CONCERNS = mergeConcerns(collect(({ concerns }) => concerns))

/** Several packs of a language may have variants of one concern. */
function mergeConcerns(concerns: readonly Tagged<Concern>[]): Tagged<Concern>[] {
  const merged: (Tagged<Concern> & { variants: ConcernVariant[] })[] = []
  for (const concern of concerns) {
    const kept = merged.find(({ id, language }) => id === concern.id && language === concern.language)
    if (!kept) merged.push({ ...concern, variants: [...concern.variants] })
    else kept.variants.push(...concern.variants.filter(({ id }) => !kept.variants.some((other) => other.id === id)))
  }
  return merged
}

export const OPS = collect(({ ops }) => ops)

const OPS_BY_LANGUAGE = new Map(LANGUAGES.map(({ id }) => [id, OPS.filter((rule) => appliesTo(rule, id))]))

/** Returns the rules in the order of `OPS`. */
export const opsFor = (id: LanguageId): readonly Tagged<OpRule>[] => OPS_BY_LANGUAGE.get(id) ?? []

// Starts at the bracket of a call, because most lines have none.
const EFFECT =
  /\((?<=(?:\w(?<!\b(?:if|for|while|switch|catch|return))|[\w\]>]>)\s*\()|process\.env|os\.environ|\b(?:INSERT|REPLACE|UPDATE|DELETE|SELECT|CREATE|ALTER|DROP)\b/i

/** A quick check before trying the rules of `OPS`. A repository's own rules don't need it. */
export const mayHaveEffect = (line: string): boolean => EFFECT.test(line)
