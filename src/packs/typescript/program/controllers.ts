import type { FunctionCode } from '../../program/code.ts'
import type { Call, Given, Interpreter } from '../../program/language.ts'
import { ClassValue, FunctionValue, itemsIn, Library, type PathText, Thing, type Value } from '../../program/values.ts'
import { memberName } from '../../shared/member-name.ts'
import { type ClassPlace, type ClassPrograms, pathsGiven } from './class-programs.ts'
import { CONTROLLER, type Decorator, decoratorsOf, ROUTE } from './decorators.ts'

const OF_CLASS = new RegExp(`${CONTROLLER.source}|^(?:Version|ChildControllers|Configuration)$`, 'i')
const OF_METHOD = new RegExp(`${ROUTE.source}|^(?:Version|route)$`, 'i')
// LoopBack has no decorator for the class.
const NAMES_CONTROLLER = /Controller(?:Base)?$/

interface Controller {
  type: ClassValue
  paths: readonly PathText[]
  versions?: Value | undefined
  children: readonly ClassValue[]
  decorator?: Decorator | undefined
}

interface Method {
  code: FunctionCode
  owner: ClassValue
}

/** Adds the routes of classes whose methods have decorators: `@Get(':id')` */
export function addControllers(run: Interpreter, programs: ClassPrograms, declared: readonly ClassValue[]): void {
  const classes = new Map([...declared, ...programs.listed()].map((type) => [type.code, type]))
  const all = [...classes.values()].flatMap((type) => run.limited(() => controllerOf(run, programs, type)) ?? [])
  const extended = new Set(
    all.flatMap(({ type }) => type.bases().map((base) => base instanceof ClassValue && base.code)),
  )
  const controllers = all.filter(({ type, decorator }) => decorator || !extended.has(type.code))
  const placesOf = ({ type }: Controller, levels = 5): readonly ClassPlace[] => {
    const outer = controllers.filter(({ children }) => children.some(({ code }) => code === type.code))
    if (outer.length === 0 || levels === 0) return programs.placesOf(type)
    return outer.flatMap((each) =>
      placesOf(each, levels - 1).flatMap((place) =>
        each.paths.map((path) => ({ ...place, path: run.join([place.path, '/', path]) })),
      ),
    )
  }
  for (const controller of controllers)
    run.limited(() => {
      const own = methodsOf(controller.type).flatMap((method) => routesOf(run, controller, method))
      const routes = [...own, ...providedRoutes(run, controller)]
      const places = routes.length > 0 ? placesOf(controller) : []
      for (const { method, path, versions, call, handler } of routes)
        for (const place of places)
          for (const whole of programs.pathsOf(place, versions, path, method))
            run.addRoute(place.program?.on ?? new Thing(), [method], whole, handler, call)
    })
}

function controllerOf(run: Interpreter, programs: ClassPrograms, type: ClassValue): Controller | undefined {
  const { code, scope } = type
  const all = decoratorsOf(run, code.decorators, scope, OF_CLASS)
  const named = (name: RegExp) => all.find((each) => name.test(each.name))
  const mount = run.force(named(/^Configuration$/)?.option('mount') ?? null)
  if (mount instanceof Thing) {
    const lists = Array.from(mount.fields, ([path, controllers]) => ({ path, controllers }))
    programs.add({ on: new Thing('server'), file: scope.file, lists })
  }
  // A class may also have decorators for its documentation, such as `@ApiExcludeController()`.
  const decorator = named(/^controller$/i) ?? all.findLast(({ name }) => CONTROLLER.test(name))
  if (!decorator && !NAMES_CONTROLLER.test(code.name)) return undefined
  const listed = named(/^ChildControllers$/)?.value() ?? decorator?.option('children') ?? null
  const children = itemsIn(run.force(listed)).flatMap((each) => {
    const found = run.force(each)
    const child = found instanceof Thing ? found.type : found
    return child instanceof ClassValue ? [child] : []
  })
  const versions = named(/^Version$/)?.value() ?? decorator?.option('version')
  const given = pathsGiven(run, decorator?.value())
  const paths = decorator?.name === 'CoolController' && given[0] === '' ? [pathOfFile(scope.file)] : given
  return { type, decorator, children, versions, paths }
}

/** Returns the methods of a class and of those that it extends. */
function methodsOf(type: ClassValue, levels = 8): Method[] {
  const own = type.code.methods.map((code) => ({ code, owner: type }))
  const names = new Set(own.map(({ code }) => code.name))
  const inherited =
    levels > 0 ? type.bases().flatMap((base) => (base instanceof ClassValue ? methodsOf(base, levels - 1) : [])) : []
  return [...own, ...inherited.filter(({ code }) => !names.has(code.name))]
}

interface MethodRoute {
  method: string
  path: PathText
  versions: Value | undefined
  call: Call
  handler?: Given
}

function routesOf(run: Interpreter, { paths, versions }: Controller, { code, owner }: Method): MethodRoute[] {
  const all = code.decorators ? decoratorsOf(run, code.decorators, owner.scope, OF_METHOD) : []
  const version = all.find(({ name }) => name === 'Version')?.value() ?? versions
  // awilix: `@route('/orders') @GET()`
  const route = all.find(({ name }) => name === 'route')
  return all.flatMap((decorator) => {
    const method = methodOf(run, decorator)
    if (!method) return []
    const call: Call = {
      file: owner.scope.file,
      code: { from: decorator.code.from, to: code.to, is: 'function', code },
    }
    const own = pathsGiven(run, (route ?? decorator).value())
    return paths.flatMap((base) =>
      own.map((path) => ({
        method,
        path: run.join([base, '/', path]),
        versions: version,
        call,
        handler: { value: new FunctionValue(code, owner.scope), code: call.code },
      })),
    )
  })
}

/** Returns the routes of cool-admin that a controller only names: `@CoolController({ api: ['add', 'page'] })` */
function providedRoutes(run: Interpreter, { type, paths, versions, decorator }: Controller): MethodRoute[] {
  const names = decorator?.name === 'CoolController' ? itemsIn(run.force(decorator.option('api') ?? null)) : []
  return names.flatMap((name) =>
    paths.flatMap((base) =>
      typeof name === 'string'
        ? [
            {
              method: name === 'info' ? 'GET' : 'POST',
              path: run.join([base, '/', name]),
              versions,
              call: { file: type.scope.file, code: decorator!.code },
            },
          ]
        : [],
    ),
  )
}

/** Returns the path of cool-admin for a file: `/admin/shop/orders` for `modules/shop/controller/admin/orders.ts`. */
function pathOfFile(file: string): string {
  const [, module, kind, name] = /(?:^|\/)modules\/([^/]+)\/controller\/([^/]+)\/(.+)\.\w+$/.exec(file) ?? []
  return module ? `/${kind}/${module}/${name}` : ''
}

function methodOf(run: Interpreter, { name, option }: Decorator): string | undefined {
  const [, verb] = ROUTE.exec(name) ?? []
  if (!/^method$/i.test(verb ?? '')) return verb?.toUpperCase().replace(/^DEL$/, 'DELETE')
  // `@HTTPMethod({ method: HTTPMethodEnum.GET, path: '/orders' })`
  const given = run.force(option('method') ?? null)
  const found = given instanceof Library || given instanceof Thing ? memberName(given.name) : `${given}`
  return ROUTE.test(found) ? found.toUpperCase() : undefined
}
