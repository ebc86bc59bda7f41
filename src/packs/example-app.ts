import { groupBy } from '../../common/group-by.ts'
import type {
  AppWriter,
  DataWriter,
  ExampleFiles,
  ExampleService,
  ExampleSpec,
  JobsWriter,
} from './example-contract.ts'
import { named, text } from './example-text.ts'

/** How to write services, and calls between them, in a language. */
export type AppLanguage = {
  files: ExampleFiles
  /** Returns the path of the file with a module's services. */
  moduleFile(module: string): string
  /** `external`: one of the services sends requests to another host. */
  head(module: string, imports: readonly string[], external: boolean): string[]
  service(name: string, statements: readonly string[]): string[]
  importService(file: string, service: ExampleService): string
  call(service: ExampleService): string
  /** Returns a call from a service of the given module. */
  callFrom(module: string, service: ExampleService): string
  request(url: string): string
  name(name: string): string
}

export const appWriter = (language: AppLanguage): AppWriter => ({
  write(spec, { api, data, jobs }) {
    const { importService, call, name } = language
    const context = { spec, importService, call, name }
    const modules = [...groupBy(spec.services, ({ module }) => module)].map(([module, services]) => {
      const imports = moduleImports(language, spec, module, services, data, jobs)
      const external = services.some((service) => service.external)
      const functions = services.flatMap((service) =>
        language.service(name(service.name), statements(language, spec, service, data, jobs)),
      )
      return [language.moduleFile(module), text(language.head(module, imports, external), functions)] as const
    })
    return new Map([
      ...language.files,
      ...data.files(spec.models),
      ...modules,
      ...jobs.files(context),
      ...api.files(context),
    ])
  },
})

function moduleImports(
  language: AppLanguage,
  spec: ExampleSpec,
  module: string,
  services: readonly ExampleService[],
  data: DataWriter,
  jobs: JobsWriter,
): string[] {
  const file = language.moduleFile(module)
  const touched = new Set(
    services.flatMap(({ reads = [], writes = [], edits = [] }) => [
      ...reads,
      ...[...writes, ...edits].map(({ model }) => model),
    ]),
  )
  const models = spec.models.filter(({ name }) => touched.has(name))
  const called = services
    .flatMap(({ calls = [] }) => calls.map((name) => named(spec.services, name)))
    .filter((service) => service.module !== module)
  return [
    ...(models.length ? data.imports(file, models) : []),
    ...new Set(called.map((service) => language.importService(file, service))),
    ...(services.some(({ enqueues }) => enqueues?.length) ? jobs.imports(file) : []),
  ]
}

function statements(
  language: AppLanguage,
  spec: ExampleSpec,
  { module, reads = [], writes = [], edits = [], external, calls = [], enqueues = [] }: ExampleService,
  data: DataWriter,
  jobs: JobsWriter,
): string[] {
  const model = (name: string) => named(spec.models, name)
  return [
    ...reads.map((name) => data.read(model(name))),
    ...writes.map((write) => data.write(model(write.model), write.verb)),
    ...edits.flatMap((edit) => data.edit?.(model(edit.model), edit.field) ?? [data.write(model(edit.model), 'update')]),
    ...(external ? [language.request(`https://${external}/v1/sync`)] : []),
    ...calls.map((name) => language.callFrom(module, named(spec.services, name))),
    ...enqueues.map((name) => jobs.enqueue(named(spec.jobs, name))),
  ]
}
