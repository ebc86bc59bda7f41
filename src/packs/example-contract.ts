// Sample applications: one description that can be written for any stack. They show what each pack recognizes.

export type ExampleModel = { name: string; table: string; fields: readonly string[] }

export type ExampleService = {
  name: string
  module: string
  reads?: readonly string[]
  writes?: readonly { model: string; verb: 'insert' | 'update' }[]
  /** Loads a row, sets one of its fields, and saves it. */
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

/** Passed by the writer of an application to the writers of its routes and jobs. */
export type ExampleContext = {
  spec: ExampleSpec
  /** Returns the import that a file needs to call a service. */
  importService(file: string, service: ExampleService): string
  call(service: ExampleService): string
  /** Converts a name to the language's style. */
  name(name: string): string
}

/** Texts by path. */
export type ExampleFiles = Map<string, string>

export type ApiWriter = {
  name: string
  files(context: ExampleContext): ExampleFiles
  /** The file that connects the groups of routes. */
  wiring?: string
  /** The key of the entry point. Default: method and path of the route. */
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
