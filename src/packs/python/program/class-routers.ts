import { type ClassValue, type FunctionValue, type PathText, Router, type Scope, Thing } from '../../program/values.ts'
import { typeOf } from './views.ts'

/** The routers for classes and functions whose decorators declare routes, before another router gets them. */
export class ClassRouters {
  // By the code of the class or the function.
  readonly #routers = new Map<object, { router: Router; type?: ClassValue }>()
  readonly #app = new Router()
  /** The routers of classes that another router may discover. */
  readonly #controllers = new Set<Router>()
  #discovering?: Router

  get({ code }: ClassValue | FunctionValue): Router | undefined {
    return this.#routers.get(code)?.router
  }

  /** Returns a new router for a function. */
  create({ code }: FunctionValue): Router {
    const router = new Router()
    this.#routers.set(code, { router })
    return router
  }

  /** Returns the router for the methods of a class that is being declared. */
  declaredIn({ declares: type }: Scope): Router {
    if (!type) return this.#app
    const known = this.get(type)
    if (known) return known
    const router = new Router()
    this.#routers.set(type.code, { router, type })
    return router
  }

  /** Adds a path before those of a class's methods. */
  setPath(type: ClassValue, path: PathText): void {
    const inner = this.get(type)
    if (!inner) return
    const router = new Router()
    router.mount(inner, path)
    this.#routers.set(type.code, { router, type })
    this.#controllers.add(router)
  }

  discoverInto(router: Router): void {
    this.#discovering = router
  }

  /** Mounts the pages in the attributes of others: `orders = OrderPages()`. */
  complete(): void {
    for (const router of this.#controllers) if (router.mounts.length === 0) this.#discovering?.mount(router, '')
    for (const { router, type } of this.#routers.values())
      for (const [name, value] of type?.statics ?? []) {
        const inner = value instanceof Thing ? typeOf(value) : undefined
        const below = inner && this.get(inner)
        if (below) router.mount(below, name)
      }
  }
}
