// Sample applications: one description, written out in the forms of any stack. They show what each pack recognises.

export type ExampleModel = { name: string; table: string; fields: readonly string[] }

export type ExampleService = {
  name: string
  module: string
  reads?: readonly string[]
  writes?: readonly { model: string; verb: 'insert' | 'update' }[]
  /** A row is loaded, one of its fields set, and the row saved. */
  edits?: readonly { model: string; field: string }[]
  external?: string
  calls?: readonly string[]
  enqueues?: readonly string[]
}

export type ExampleRoute = { name: string; method: string; path: string; service: string }
export type ExampleJob = { name: string; service: string }

export type ExampleSpec = {
  models: readonly ExampleModel[]
  services: readonly ExampleService[]
  routes: readonly ExampleRoute[]
  jobs: readonly ExampleJob[]
}

/** What an application's writer tells those of its routes and jobs. */
export type ExampleContext = {
  spec: ExampleSpec
  /** What a file writes to reach a service. */
  importService(file: string, service: ExampleService): string
  call(service: ExampleService): string
  /** A name as the language spells it. */
  name(name: string): string
}

/** Texts by path. */
export type ExampleFiles = Map<string, string>

export type ApiWriter = {
  name: string
  files(context: ExampleContext): ExampleFiles
  /** The one file that wires the groups of routes together. */
  wiring?: string
  /** The entry point under which a route is found, when it isn't its method and path. */
  key?(route: ExampleRoute): string
  language?: string
}

export type DataWriter = {
  name: string
  files(models: readonly ExampleModel[]): ExampleFiles
  imports(file: string, models: readonly ExampleModel[]): string[]
  write(model: ExampleModel, verb: 'insert' | 'update'): string
  read(model: ExampleModel): string
  edit?(model: ExampleModel, field: string): string[]
}

export type JobsWriter = {
  name: string
  key?(job: ExampleJob): string
  files(context: ExampleContext): ExampleFiles
  imports(file: string): string[]
  enqueue(job: ExampleJob): string
}

export type AppWriter = {
  write(spec: ExampleSpec, writers: { api: ApiWriter; data: DataWriter; jobs: JobsWriter }): ExampleFiles
}
