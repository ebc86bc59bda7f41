import { posix } from 'node:path'
import type { Folders } from '../../program/folders.ts'
import type { Interpreter } from '../../program/language.ts'
import { ClassValue, FunctionValue, Library, ModuleValue, Thing, type Value } from '../../program/values.ts'
import type { ScriptModules } from './modules.ts'

/** The routes of an object's methods: "GET :id", by method. Several methods of a request may lead to one. */
export type Actions = readonly (readonly [method: string, route: string])[]

/** `router.resource('orders', OrdersController)` in AdonisJS. */
export const ADONIS: Actions = [
  ['index', 'GET'],
  ['store', 'POST'],
  ['show', 'GET :id'],
  ['update', 'PUT :id'],
  ['update', 'PATCH :id'],
  ['destroy', 'DELETE :id'],
  ['create', 'GET create'],
  ['edit', 'GET :id/edit'],
]

/** `router.resources('orders', '/orders', controller.orders)` in Egg. */
export const EGG: Actions = [
  ['index', 'GET'],
  ['new', 'GET new'],
  ['create', 'POST'],
  ['show', 'GET :id'],
  ['edit', 'GET :id/edit'],
  ['update', 'PUT :id'],
  ['destroy', 'DELETE :id'],
]

/** `app.use('orders', new OrderService())` in Feathers. */
export const FEATHERS: Actions = [
  ['find', 'GET'],
  ['create', 'POST'],
  ['get', 'GET :id'],
  ['update', 'PUT :id'],
  ['patch', 'PATCH :id'],
  ['remove', 'DELETE :id'],
]

/** Returns the names of an object's methods; undefined if a library may add others. */
export function methodNames(value: Value): ReadonlySet<string> | undefined {
  const names = new Set<string>()
  let type = value instanceof Thing ? value.type : value
  if (value instanceof Thing)
    for (const [name, field] of value.fields) if (field instanceof FunctionValue) names.add(name)
  for (let levels = 8; type instanceof ClassValue && levels > 0; levels--) {
    for (const { name } of type.code.methods) names.add(name)
    const [base] = type.bases()
    // `class Orders extends Controller`
    if (base instanceof Library && base.name.endsWith('Controller')) return names
    if (base !== undefined && !(base instanceof ClassValue)) return undefined
    type = base
  }
  return type instanceof Library ? undefined : names
}

const words = (name: string) => name.replace(/[-_]/g, '').toLowerCase()

/** Returns the controller that Egg finds in the folder `controller`: `controller.admin.orders`. */
export function eggController(
  run: Interpreter,
  name: string,
  from: string,
  folders: Folders,
  modules: ScriptModules,
): Value | undefined {
  const folder = /^(?:.*\/)?app(?=\/)/.exec(from)?.[0] ?? posix.dirname(from)
  const path = name.replace(/^(?:.*\.)?controller\./, '').replaceAll('.', '/')
  const file = folders
    .below(`${folder}/controller`)
    .find((each) => words(each.slice(folder.length + 12).replace(/\.\w+$/, '')) === words(path))
  const module = file === undefined ? undefined : run.force(modules.at(file))
  return module instanceof ModuleValue ? run.force(module.member('default') ?? null) : module
}

/** Whether an object has methods of a service in Feathers. */
export function isService(value: Thing): boolean {
  const names = methodNames(value)
  if (names) return FEATHERS.some(([name]) => names.has(name)) && !names.has('handle')
  // `createService(options)` of a database's adapter, or a class that extends one
  const { type } = value
  return (
    type instanceof ClassValue || (type instanceof Library && /^(?:@feathersjs\/(?!express)|feathers-)/.test(type.name))
  )
}
