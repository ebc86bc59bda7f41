import type { FileList } from '../contract.ts'
import type { Interpreter } from './language.ts'
import { FunctionValue, Router, Thing, type Value } from './values.ts'

/** A route of an OpenAPI specification that names its function. */
interface SpecifiedRoute {
  method: string
  path: string
  controller: string
  operation: string
}

const FILE = /(?:^|[/._-])(?:(?:swagger|openapi|api|spec)[^/]*|(?:swagger|openapi|specs?)\/[^/]+)\.(?:ya?ml|json)$/i
const CONTROLLER = /^x-(?:swagger-router-controller|openapi-router-controller|eov-operation-handler)$/
// `operationId: shop.orders.list` is enough for a library that imports the module.
const NAMES_FUNCTIONS =
  /x-(?:swagger-router-controller|openapi-router-controller|eov-operation-handler)|operationId["']?:\s*["']?\w+\.\w/
const BASE_PATH = /^ {0,4}["']?basePath["']?:\s*["']?(\/[^\s"',]*)/m
const SERVER = /^\s{0,4}["']?servers["']?:[\s[{]*(?:-\s*)?["']?url["']?:\s*["']?(?:https?:\/\/[^/\s"']+)?(\/[^\s"',]*)/m
// `/orders/{id}:`, `"operationId": "list",`
const LINE = /^( *)["']?([^\s"'#:-][^"':]*)["']?:(?: +["']?([^"',]*))?/
const METHOD = /^(?:get|post|put|patch|delete)$/

/** Adds the routes of specifications by which libraries call the functions of the program. */
export function addSpecifiedRoutes(
  run: Interpreter,
  files: FileList,
  textOf: (file: string) => string,
  /** Returns the module or class with the functions. */
  controllerNamed: (name: string, specification: string) => Value | undefined,
  /** Mounts the router with the routes of a specification. `base` is the path that it contains itself. */
  mount = (router: Router, base: string, _specification: string) => new Router().mount(router, base),
): void {
  for (const file of files) {
    const text = FILE.test(file) ? textOf(file) : ''
    if (!NAMES_FUNCTIONS.test(text)) continue
    const base = (BASE_PATH.exec(text) ?? SERVER.exec(text))?.[1] ?? ''
    const application = new Thing(file)
    mount(run.routerOf(application), base, file)
    for (const { method, path, controller, operation } of routesIn(text))
      run.limited(() => {
        const found = controllerNamed(controller, file)
        const handler = found === undefined ? null : run.force(run.member(run.force(found), operation))
        if (handler instanceof FunctionValue) addNamedRoute(run, application, method, path, handler)
      })
  }
}

/** Adds a route where its handler is declared, because a file without code names both. */
export function addNamedRoute(run: Interpreter, on: Thing, method: string, path: string, handler: FunctionValue): void {
  const { code, scope } = handler
  const declaration = { is: 'function', code, from: code.from, to: code.to } as const
  const given = { value: new FunctionValue(code, scope), code: declaration }
  run.addRoute(on, [method], path, given, { file: scope.file, code: declaration })
}

/** Reads YAML and indented JSON line by line. */
function routesIn(text: string): SpecifiedRoute[] {
  const found: SpecifiedRoute[] = []
  const above: { indent: number; key: string }[] = []
  /** By path, or by path and method. */
  const controllers = new Map<string, string>()
  for (const line of text.split('\n')) {
    const [, { length: indent } = '', key = '', value = ''] = LINE.exec(line) ?? []
    if (!key) continue
    while (above.length > 0 && above.at(-1)!.indent >= indent) above.pop()
    const [section, path, method = ''] = above.map((each) => each.key)
    above.push({ indent, key })
    if (section !== 'paths' || !path || above.length > 4) continue
    if (CONTROLLER.test(key)) controllers.set(`${path} ${method}`, value.trim())
    else if (key === 'operationId' && METHOD.test(method))
      found.push({ method: method.toUpperCase(), path, controller: '', operation: value.trim() })
  }
  return found.map((route) => {
    const { method, path, operation } = route
    const controller = controllers.get(`${path} ${method.toLowerCase()}`) ?? controllers.get(`${path} `) ?? ''
    const [, module = '', name = operation] = /^(.+)\.(\w+)$/.exec(operation) ?? []
    return { ...route, controller: [controller, module].filter(Boolean).join('.'), operation: name }
  })
}
