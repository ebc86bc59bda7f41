import { posix } from 'node:path'
import type { Call, Given, Interpreter } from '../../program/language.ts'
import { ClassValue, type PathText, Thing } from '../../program/values.ts'

/** By the name of the method. `:id` stands for a single row. */
const ACTIONS: ReadonlyMap<string, readonly [method: string, path: string]> = new Map([
  ['List', ['GET', '']],
  ['New', ['GET', '/new']],
  ['Create', ['POST', '']],
  ['Show', ['GET', '/:id']],
  ['Edit', ['GET', '/:id/edit']],
  ['Update', ['PUT', '/:id']],
  ['Destroy', ['DELETE', '/:id']],
])

/** Adds a route for each method of a resource in Buffalo: `app.Resource("/orders", OrdersResource{})`. */
export function addResource(run: Interpreter, on: Thing, path: PathText, { value, code }: Given, call: Call): void {
  const resource = run.force(value)
  const type = resource instanceof Thing ? resource.type : undefined
  const id = typeof path === 'string' ? `:${posix.basename(path).replace(/s$/, '')}_id` : ':id'
  for (const name of (type instanceof ClassValue && run.language.methodNames?.(type)) || []) {
    const [method, below] = ACTIONS.get(name) ?? []
    if (method === undefined || below === undefined) continue
    const handler = { value: run.member(resource, name), code }
    run.addRoute(on, [method], run.join([path, below.replace(':id', id)]), handler, call)
  }
}
