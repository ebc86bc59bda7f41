import { expect, test } from 'vitest'
import { exampleRepo, SHOP, STACKS, type Stack } from '../../test/support/example-apps.ts'
import { entriesIn } from '../../test/support/routes.ts'
import { entryDefsOf } from '../analysis/entries/definitions.ts'
import type { LanguageReader, Layer } from './contract.ts'
import type { ExampleFiles, ExampleService, ExampleSpec } from './example-contract.ts'
import { named, pascal } from './example-text.ts'
import { sdlFields } from './graphql.ts'
import { appliesTo, INSTANCES, languageOf, OPS, ROLES, SCHEMAS } from './registry.ts'
import { graphql } from './typescript/examples/graphql.ts'

/** Returns the form that the names of tables, models, variables and functions have in common. */
const plain = (name: string) => name.toLowerCase().replaceAll('_', '')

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
  const entries = entriesIn(Object.fromEntries(files))
  expect.soft(entries.map(({ key }) => key).sort()).toEqual(keys.sort())

  const tables = SHOP.models.map(({ name, table }) => (data.name === 'Mongoose' ? name : table))
  expect.soft(tablesOf(files).map(({ name }) => name)).toEqual(tables)

  const declaring = new Set(entries.flatMap(({ api, file }) => (api ? file : [])))
  expect.soft([...declaring].filter((path) => layerOf(path, files.get(path)!) !== 'entry')).toEqual([])
  const client = [...data.files(SHOP.models)].map(([path, text]) => layerOf(path, text))
  expect.soft(client).toContain('data')

  const services = SHOP.services.map((service) => [plain(service.name), promised(service, stack)])
  expect.soft(serviceEffects(files, language)).toEqual(Object.fromEntries(services))
})

test.each(STACKS.filter(({ language }) => language.definitionOf))(
  'finds the handlers of jobs in $language.name with $api.name',
  (stack) => {
    const { root, files } = exampleRepo(stack)
    const { prepare, definitionOf } = stack.language
    prepare?.(root)
    const paths = new Set(files.keys())
    const handlers = [...files].flatMap(([path, text]) =>
      entryDefsOf(text, path).map(({ handler = '' }) => definitionOf?.(path, text, handler, paths)),
    )
    const expected = SHOP.jobs.map(({ name }) => ({ file: 'internal/jobs/jobs.go', fn: `Handle${pascal(name)}` }))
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
