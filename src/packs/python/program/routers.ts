import type { Interpreter } from '../../program/language.ts'
import { Library, type PathText, Router, Thing, type Value } from '../../program/values.ts'

/** Classes of libraries whose objects contain routes. */
const ROUTER =
  /(?:^|\.)(?:FastAPI|APIRouter|Flask|Quart|\w*Blueprint|Starlette|Sanic|Bottle|Litestar|Starlite|Robyn|SubRouter|Application|WebApplication|HTTPApplication|App|API|Api|\w*API|Namespace|\w*Router|Configurator|RouteTableDef|OpenAPI|APIFlask|Microdot|Falcon|Esmerald|Ravyn|FunctionApp|FlaskApp|AioHttpApp|AsyncApp)$/
const NO_ROUTER = /(?:^|\.)(?:celery|typer|kivy|textual|PyQt\d|discord|telegram|slack_bolt|dash)\b/i

/** Whether the objects of a class in a library contain routes. */
export const isRouterClass = (name: string): boolean => ROUTER.test(name) && !NO_ROUTER.test(name)

/** Whether an object of a library has such methods for another purpose. */
export const isOther = ({ type }: Thing): boolean => type instanceof Library && NO_ROUTER.test(type.name)

/** Returns the router that an object is, or to which it belongs: `app.router`. */
export function routerThing(run: Interpreter, on: Value): Thing | undefined {
  if (!(on instanceof Thing)) return undefined
  if (on.router) return on
  const { memberOf, type } = on
  if (memberOf && /^(?:router|urls|app|server|application|blueprint|wsgi_app)$/.test(memberOf.name)) {
    const outer = run.force(memberOf.value)
    if (outer instanceof Thing && outer.router) return outer
  }
  if (type instanceof Library) return isRouterClass(type.name) ? on : undefined
  return on
}

/** The prefixes that only apply to routers that are mounted without one. */
export class DefaultPaths {
  readonly #paths = new Map<Router, PathText>()
  /** Contains the routers that aren't mounted. */
  readonly #unmounted = new Router()

  set(router: Router, path: PathText): void {
    this.#paths.set(router, path)
  }

  of(router: Router): PathText {
    return this.#paths.get(router) ?? ''
  }

  /** Applies the paths of the routers that aren't mounted. */
  complete(): void {
    for (const [{ mounts }, path] of this.#paths) {
      const at = mounts.findIndex(({ on }) => on === this.#unmounted)
      if (mounts.length === 0) mounts.push({ on: this.#unmounted, path })
      else if (mounts.length > 1 && at !== -1) mounts.splice(at, 1)
    }
  }
}
