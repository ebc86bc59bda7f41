import { expect, test } from 'vitest'
import { exampleRepo, SHOP, STACKS, type Stack } from '../../test/support/example-apps.ts'
import type { EntryDefinition, LanguageReader } from './contract.ts'
import type { ExampleFiles, ExampleService } from './example-contract.ts'
import { named } from './example-text.ts'
import { appliesTo, ENTRIES, INSTANCES, languageOf, METHOD_HINTS, MOUNTS, OPS, SCHEMAS } from './registry.ts'
import { joinPath } from './shared/http.ts'

/** A name as tables, models, variables and functions share it. */
const plain = (name: string) => name.toLowerCase().replaceAll('_', '')

/** The keys of an application's routes and jobs, put together from all its files. */
function entryKeys(files: ExampleFiles): string[] {
  const paths = new Set(files.keys())
  const mounted = new Map<string, { by: string; prefix: string }>()
  for (const [path, text] of files) {
    const reader = languageOf(path)
    const mounts = MOUNTS.filter((rule) => appliesTo(rule, reader.id)).flatMap((rule) => rule.find(text))
    for (const { prefix, module, name = '' } of mounts) {
      const file = module ? reader.resolve(path, module, paths) : reader.importedFrom(path, text, name, paths)
      if (file && file !== path && !mounted.has(file)) mounted.set(file, { by: path, prefix })
    }
  }
  const prefixOf = (path: string): string => {
    const mount = mounted.get(path)
    return mount ? joinPath(prefixOf(mount.by), mount.prefix) : ''
  }
  const methodOf = ({ root, handler }: EntryDefinition, path: string, text: string) => {
    const [module = '', fn] = handler?.split('.') ?? []
    const view = files.get(languageOf(path).moduleImports(path, text, paths).get(module) ?? '')
    if (root !== 'ALL' || !view) return root
    const line = languageOf(path)
      .functions(view)
      .find(({ name }) => name === fn)?.line
    const decorators = view.split('\n').slice((line ?? 0) - 2, (line ?? 0) - 1)
    return METHOD_HINTS.flatMap((hint) => hint(decorators)).join('/')
  }
  return [...files].flatMap(([path, text]) => {
    const finders = ENTRIES.filter((rule) => appliesTo(rule, languageOf(path).id))
    return finders
      .flatMap((rule) => rule.find(text, path))
      .map((entry) => {
        if (entry.api === 'graphql') return `${entry.root}.${entry.field}`
        if (entry.api !== 'http') return `${entry.root} ${entry.field}`
        return `${methodOf(entry, path, text)} ${joinPath(prefixOf(path), entry.field)}`
      })
  })
}

const tablesOf = (files: ExampleFiles) =>
  [...files].flatMap(([path, text]) =>
    SCHEMAS.filter((schema) => schema.files(path)).flatMap((schema) => schema.tables(text, path)),
  )

/** What the lines of a function do, with tables by their own names. */
function effects(lines: readonly string[], { id }: LanguageReader, tables: ReadonlyMap<string, string>): string[] {
  const calls = lines.flatMap((line) =>
    OPS.filter((rule) => appliesTo(rule, id))
      .flatMap((rule) => {
        const match = rule.re.exec(line)
        if (!match) return []
        const [kind, name = ''] = rule.target(match).split(/:(.*)/)
        const target = kind === 'table' ? (tables.get(plain(name)) ?? (rule.sql && name)) : `${kind}:${name}`
        return target ? { target, verb: rule.verb(match) } : []
      })
      .filter(({ target }, index, all) => all.findIndex((other) => other.target === target) === index),
  )
  const rows = INSTANCES.filter((rule) => appliesTo(rule, id)).flatMap(({ loads, saves }) =>
    lines.flatMap((line, index) =>
      loads.flatMap((load) => {
        const { name, model } = load.exec(line)?.groups ?? {}
        if (!name || !model) return []
        const set = lines.findIndex(
          (later, at) => at > index && later.trim().startsWith(`${name}.`) && later.includes(' = '),
        )
        const saved = set > 0 && lines.slice(set).some((later) => saves(name).test(later))
        return saved ? { target: tables.get(plain(model)), verb: 'UPDATE' } : []
      }),
    ),
  )
  return [...new Set([...calls, ...rows].map(({ target, verb }) => `${verb} ${target}`))].sort()
}

/** The effects of each service, by its plain name. */
function serviceEffects(files: ExampleFiles, reader: LanguageReader): Record<string, string[]> {
  const tables = new Map(
    tablesOf(files).flatMap(({ name, aliases = [] }) => [name, ...aliases].map((each) => [plain(each), name])),
  )
  const services = [...files].filter(([path]) => path.includes('service') && reader.files.test(path))
  return Object.fromEntries(
    services.flatMap(([, text]) => {
      const functions = reader.functions(text)
      return functions.map(({ name, line }, index) => {
        const lines = text.split('\n').slice(line - 1, (functions[index + 1]?.line ?? Infinity) - 1)
        return [plain(name), effects(lines, reader, tables)]
      })
    }),
  )
}

/** What the description says of a service, as a stack's packs tell it. */
function promised(service: ExampleService, { language, data, jobs }: Stack): string[] {
  const { reads = [], writes = [], edits = [], external, enqueues = [] } = service
  // Mongoose names a collection by its model; Knex's reads can't be told from other calls.
  const table = (model: string) => (data.name === 'Mongoose' ? model : named(SHOP.models, model).table)
  const [request, enqueue] = language.id === 'typescript' ? ['CALL', 'ADD'] : ['POST', 'ENQUEUE']
  return [
    ...(data.name === 'Knex' ? [] : reads.map((model) => `SELECT ${table(model)}`)),
    ...writes.map(({ model, verb }) => `${verb.toUpperCase()} ${table(model)}`),
    ...edits.map(({ model }) => `UPDATE ${table(model)}`),
    ...(external ? [`${request} http:${external}`] : []),
    ...enqueues.map((name) => `${enqueue} ${jobs.key?.(named(SHOP.jobs, name)).replace('Job ', 'event:')}`),
  ].sort()
}

/** These know two methods, or write only two. */
const ONLY_POST = ['NestJS', 'Remix']

test.each(STACKS)('reads $language.name with $api.name, $data.name and $jobs.name', (stack) => {
  const { language, api, data, jobs } = stack
  const { root, files } = exampleRepo(stack)
  language.prepare?.(root)

  const routes = SHOP.routes.map((route) => {
    const method = ONLY_POST.includes(api.name) && route.method !== 'GET' ? 'POST' : route.method
    return api.key?.(route) ?? `${method} ${route.path}`
  })
  const keys = [...routes, ...SHOP.jobs.map((job) => jobs.key?.(job))]
  expect.soft(entryKeys(files).sort()).toEqual(keys.sort())

  const tables = SHOP.models.map(({ name, table }) => (data.name === 'Mongoose' ? name : table))
  expect.soft(tablesOf(files).map(({ name }) => name)).toEqual(tables)

  const services = SHOP.services.map((service) => [plain(service.name), promised(service, stack)])
  expect.soft(serviceEffects(files, language)).toEqual(Object.fromEntries(services))
})
