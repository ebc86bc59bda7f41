import { expect, test } from 'vitest'
import { exampleRepo, SHOP, STACKS, type Stack } from '../../test/support/example-apps.ts'
import type { EntryDefinition, LanguageReader, Layer } from './contract.ts'
import type { ExampleFiles, ExampleService, ExampleSpec } from './example-contract.ts'
import { named, pascal } from './example-text.ts'
import { sdlFields } from './graphql.ts'
import { appliesTo, ENTRIES, INSTANCES, languageOf, METHOD_HINTS, MOUNTS, OPS, ROLES, SCHEMAS } from './registry.ts'
import { joinPath } from './shared/http.ts'
import { graphql } from './typescript/examples/graphql.ts'

/** Returns the form that the names of tables, models, variables and functions have in common. */
const plain = (name: string) => name.toLowerCase().replaceAll('_', '')

/** Leaves out routers that may only be handlers. */
const entriesOf = (path: string, text: string) =>
  ENTRIES.filter((rule) => appliesTo(rule, languageOf(path).id))
    .flatMap((rule) => rule.find(text, path))
    .filter(({ mayPassOn }) => !mayPassOn)

/** Includes the prefixes from all files. */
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
  // If a route is declared without methods, the decorator of its view determines them.
  const methodOf = ({ root, handler = '' }: EntryDefinition, path: string, text: string) => {
    const reader = languageOf(path)
    const [module = '', view] = handler.split('.')
    const source = files.get(reader.moduleImports(path, text, paths).get(module) ?? '')
    if (root !== 'ALL' || !source) return root
    const line = reader.functions(source).find(({ name }) => name === view)?.line ?? 0
    const decorators = source.split('\n').slice(line - 2, line - 1)
    return METHOD_HINTS.flatMap((hint) => hint(decorators)).join('/')
  }
  return [...files].flatMap(([path, text]) =>
    entriesOf(path, text).map((entry) => {
      if (entry.api === 'graphql') return `${entry.root}.${entry.field}`
      if (entry.api !== 'http') return `${entry.root} ${entry.field}`
      return `${methodOf(entry, path, text)} ${joinPath(prefixOf(path), entry.field)}`
    }),
  )
}

/** Only considers declarations and imports. */
function layerOf(path: string, text: string): Layer | undefined {
  const reader = languageOf(path)
  const roles = ROLES.filter((rule) => appliesTo(rule, reader.id))
  const imports = reader.valueImports(text)
  const role =
    roles.find(({ registers }) => registers?.test(text)) ??
    roles.find((rule) => rule.layer !== 'entry' && imports.some((name) => rule.imports?.test(name)))
  return role?.layer
}

const tablesOf = (files: ExampleFiles) =>
  [...files].flatMap(([path, text]) =>
    SCHEMAS.filter((schema) => schema.files(path)).flatMap((schema) => schema.tables(text, path)),
  )

/** `tables` has the real names of tables, by plain name. */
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

/** By plain name of the service. */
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

/** Returns the described effects of a service, as the packs of a stack report them. */
function promised(service: ExampleService, { language, data, jobs }: Stack): string[] {
  const { reads = [], writes = [], edits = [], external, enqueues = [] } = service
  // Mongoose names collections after their models.
  const table = (model: string) => (data.name === 'Mongoose' ? model : named(SHOP.models, model).table)
  const [request, enqueue] = language.id === 'typescript' ? ['CALL', 'ADD'] : ['POST', 'ENQUEUE']
  return [
    ...reads.map((model) => `SELECT ${table(model)}`),
    ...writes.map(({ model, verb }) => `${verb.toUpperCase()} ${table(model)}`),
    ...edits.map(({ model }) => `UPDATE ${table(model)}`),
    ...(external ? [`${request} http:${external}`] : []),
    ...enqueues.map((name) => `${enqueue} ${jobs.key?.(named(SHOP.jobs, name)).replace('Job ', 'event:')}`),
  ].sort()
}

/** Their samples use POST for all routes that change something. */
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

  const declaring = [...files].filter(([path, text]) => entriesOf(path, text).length)
  expect.soft(declaring.filter(([path, text]) => layerOf(path, text) !== 'entry')).toEqual([])
  const client = [...data.files(SHOP.models)].map(([path, text]) => layerOf(path, text))
  expect.soft(client).toContain('data')

  const services = SHOP.services.map((service) => [plain(service.name), promised(service, stack)])
  expect.soft(serviceEffects(files, language)).toEqual(Object.fromEntries(services))
})

test.each(STACKS.filter(({ language }) => language.definitionOf))(
  'finds the handlers of routes and jobs in $language.name with $api.name',
  (stack) => {
    const { root, files } = exampleRepo(stack)
    const { prepare, definitionOf } = stack.language
    prepare?.(root)
    const paths = new Set(files.keys())
    const handlers = [...files].flatMap(([path, text]) =>
      entriesOf(path, text).map(({ handler = '' }) => definitionOf?.(path, text, handler, paths)),
    )
    const expected = [
      ...SHOP.routes.map(({ name, path }) => ({
        file: `internal/api/${path.split('/')[1]}.go`,
        fn: `${pascal(name)}Handler`,
      })),
      ...SHOP.jobs.map(({ name }) => ({ file: 'internal/jobs/jobs.go', fn: `Handle${pascal(name)}` })),
    ]
    expect(handlers).toHaveLength(expected.length)
    expect(handlers).toEqual(expect.arrayContaining(expected))
  },
)

test('writes a GraphQL schema with the fields of its resolvers', () => {
  const context = { spec: SHOP, importService: () => '', call: () => '', name: (name: string) => name }
  const fields = [...sdlFields(graphql.files(context).get('src/schema.graphql') ?? '').values()]
  expect(fields.map(({ root, field }) => `${root}.${field}`)).toEqual(SHOP.routes.map((route) => graphql.key?.(route)))
})

test.each(STACKS)('writes each import once, and no queue without jobs, in $language.name with $data.name', (stack) => {
  const { language, ...writers } = stack
  const write = (spec: ExampleSpec) => [...language.example.write(spec, writers).values()]
  const imports = write(SHOP).map((text) => text.match(/^(?:import|from) .+|^\t"\S+"$/gm) ?? [])
  expect(imports).toEqual(imports.map((lines) => [...new Set(lines)]))

  const services = SHOP.services.map((service) => ({ ...service, enqueues: [] }))
  expect(write({ ...SHOP, services, jobs: [] }).join('\n')).not.toMatch(/queue|job|task/i)
})
