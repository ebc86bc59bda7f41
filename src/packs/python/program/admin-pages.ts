import type { Given, Interpreter } from '../../program/language.ts'
import { ClassValue, type Library, Router, Thing, type Value } from '../../program/values.ts'
import { argumentOf, textFrom, valueGiven } from './arguments.ts'
import type { ClassRouters } from './class-routers.ts'
import { familyOf } from './views.ts'

/** Matches the class of Flask-Admin that contains pages. */
export const ADMIN_CLASS = /^flask_admin\.(?:\w+\.)?Admin$/

/** Mounts the pages of Flask-Admin, whose methods have decorators with their paths. */
export class AdminPages {
  readonly #classRouters: ClassRouters
  constructor(classRouters: ClassRouters) {
    this.#classRouters = classRouters
  }

  /** `Admin(app, index_view=Home())` */
  create(run: Interpreter, type: Library, given: readonly Given[]): Thing {
    const made = new Thing('Admin', type)
    const index = valueGiven(run, given, 'index_view')
    const path = argumentOf(given, 'url') ?? argumentOf(argumentsOf(index), 'url')
    made.router = new Router(undefined, textFrom(run, path?.value) ?? '/admin', made)
    if (index !== undefined) this.#mount(index, made.router, '')
    return made
  }

  /** `admin.add_view(OrderPages(endpoint='orders'))` */
  add(run: Interpreter, admin: Thing, page: Value): void {
    const given = argumentsOf(page)
    const model = valueGiven(run, given, 'model', 0)
    const type = model instanceof ClassValue ? model : page instanceof Thing ? page.type : undefined
    const path =
      textFrom(run, (argumentOf(given, 'url') ?? argumentOf(given, 'endpoint'))?.value) ??
      (type instanceof ClassValue ? type.code.name.toLowerCase() : '')
    const isAbsolute = typeof path === 'string' && path.startsWith('/')
    this.#mount(page, isAbsolute ? new Router() : run.routerOf(admin), path)
  }

  #mount(page: Value, on: Router, path: Parameters<Router['mount']>[1]): void {
    const type = page instanceof Thing ? page.type : undefined
    for (const each of type instanceof ClassValue ? familyOf(type).family : []) {
      each.declare()
      const own = this.#classRouters.get(each)
      if (own) on.mount(own, path)
    }
  }
}

const argumentsOf = (page: Value | undefined): readonly Given[] =>
  (page instanceof Thing && (page.madeBy?.given as readonly Given[] | undefined)) || []
