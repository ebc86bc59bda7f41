/*
 * Adds routes that are declared by configuration and route files instead of by calls on a router.
 * `addFileRoutes` picks one reader for a file by its path: Serverless, SAM, Strapi or React
 * Router. The reader evaluates the file through the interpreter, collects methods and paths, and
 * registers them with `addRoute`. Serverless and SAM name their functions as text, which is first
 * resolved to a file of the repository; `addExported` then looks up the exported function and
 * connects it to its route, as it does for the pages of React Router.
 */
import { posix } from 'node:path'
import type { Expression } from '../../program/code.ts'
import type { Call, Interpreter } from '../../program/language.ts'
import {
  FunctionValue,
  itemsIn,
  Library,
  List,
  ModuleValue,
  type PathText,
  Thing,
  type Value,
} from '../../program/values.ts'
import { memberName } from '../../shared/member-name.ts'
import { fieldOf } from './decorators.ts'
import { exportedSettings } from './settings.ts'

/** The files of the repository. */
interface Files {
  all: ReadonlySet<string>
  textOf(file: string): string
  /** Returns the exports of a file. */
  moduleAt(file: string): Value
}

/**
 * Allows one more part in the name, as in `serverless.prod.yml`.
 */
const SERVERLESS = /(?:^|\/)serverless(?:\.\w+)?\.(?:ya?ml|json|[jt]s)$/
const SAM = /(?:^|\/)(?:sam-)?template\.(?:ya?ml|json)$/
/**
 * Captures the folder of the program with its slash: `apps/cms/src/api/order/routes/order.ts`
 * gives `apps/cms/`.
 */
const STRAPI = /^(.*?)src\/(?:api|extensions|plugins)\/[^/]+\/(?:server\/(?:src\/)?)?routes\/[\w./-]+\.[jt]s$/
const REACT_ROUTER = /(?:^|\/)app\/routes\.[jt]s$/
/**
 * The order is a preference: `#addHandler` takes the first ending for which a file exists.
 */
const EXTENSIONS = ['.ts', '.js', '.mjs', '.cjs', '.tsx', '.jsx', '/index.ts', '/index.js']

/** Adds the routes that frameworks read from files with certain names. */
export function addFileRoutes(run: Interpreter, files: Files): void {
  const routes = new FileRoutes(run, files)
  for (const file of files.all) {
    if (SERVERLESS.test(file)) run.limited(() => routes.addServerless(file))
    else if (SAM.test(file)) run.limited(() => routes.addSam(file))
    else if (REACT_ROUTER.test(file)) run.limited(() => routes.addPages(file))
    else {
      const [, program] = STRAPI.exec(file) ?? []
      // For a program at the root of the repository the captured text is empty but valid, so only
      // undefined means no match.
      if (program !== undefined) run.limited(() => routes.addStrapi(file, program))
    }
  }
}

class FileRoutes {
  readonly #run: Interpreter
  readonly #files: Files

  constructor(run: Interpreter, files: Files) {
    this.#run = run
    this.#files = files
  }

  /**
   * Values without fields give an empty list, so the loops over missing or unexpected settings
   * simply do nothing.
   */
  #fields(value: Value | undefined): [string, Value][] {
    const found = value === undefined ? null : this.#run.force(value)
    return found instanceof Thing ? [...found.fields] : []
  }

  /** `functions: { list: { handler: 'orders.list', events: [{ http: 'GET /orders' }] } }` */
  addServerless(file: string): void {
    const run = this.#run
    const settings = exportedSettings(run, this.#files.moduleAt(file))
    const functions = this.#included(fieldOf(run, settings, 'functions'), file)
    // The functions may be spread over a list of objects. The list, its items and the single
    // functions may each refer to another file, hence the three calls of `#included`.
    for (const part of itemsIn(functions))
      for (const [, given] of this.#fields(this.#included(part, file))) {
        const own = this.#included(given, file)
        const handler = run.textOf(fieldOf(run, own, 'handler'))
        for (const event of itemsIn(run.force(fieldOf(run, own, 'events') ?? null))) {
          const route = run.force(fieldOf(run, event, 'http') ?? fieldOf(run, event, 'httpApi') ?? null)
          // `GET /orders` gives `GET` and `/orders`. A text without a leading word, such as `*`,
          // stands for any method and is the path as a whole.
          const [method, path] =
            typeof route === 'string'
              ? [/^\w+(?= )/.exec(route)?.[0] ?? 'any', route.replace(/^\w+ +/, '')]
              : ['method', 'path'].map((name) => run.textOf(fieldOf(run, route, name)))
          this.#addHandler(method, path, handler, posix.dirname(file))
        }
      }
  }

  /** `functions: ${file(functions.yml)}` */
  #included(value: Value | undefined, from: string): Value {
    // The path is relative to the file in `from`. Other values, and references to files that
    // aren't in the repository, are returned as they are.
    const found = value === undefined ? null : this.#run.force(value)
    const [, path] = (typeof found === 'string' && /^\$\{file\(([\w./-]+)\)/.exec(found)) || []
    const file = path && posix.join(posix.dirname(from), path)
    return file && this.#files.all.has(file) ? exportedSettings(this.#run, this.#files.moduleAt(file)) : found
  }

  /** `Events: { List: { Type: Api, Properties: { Path: /orders, Method: get } } }` */
  addSam(file: string): void {
    const run = this.#run
    const template = exportedSettings(run, this.#files.moduleAt(file))
    const common = fieldOf(run, fieldOf(run, template, 'Globals'), 'Function')
    for (const [, resource] of this.#fields(fieldOf(run, template, 'Resources'))) {
      const properties = fieldOf(run, resource, 'Properties')
      // A function's own setting comes before the one that `Globals` gives to all functions.
      const option = (name: string) => run.textOf(fieldOf(run, properties, name) ?? fieldOf(run, common, name))
      for (const [, event] of this.#fields(fieldOf(run, properties, 'Events'))) {
        const route = fieldOf(run, event, 'Properties')
        const [method, path] = ['Method', 'Path'].map((name) => run.textOf(fieldOf(run, route, name)))
        const folder = option('CodeUri')
        // `CodeUri` is relative to the template: `../src/` in `infra/template.yaml` leads to
        // `src/`. Without it, handlers are searched from the template's folder.
        const root = posix.join(posix.dirname(file), typeof folder === 'string' ? folder : '')
        this.#addHandler(method, path, option('Handler'), root)
      }
    }
  }

  /** Adds the route of a function that a text names: `src/orders.list` */
  #addHandler(method: PathText | undefined, path: PathText | undefined, handler: PathText | undefined, folder: string) {
    // The path may be something other than a plain string, but the method and the handler must be
    // known texts.
    if (typeof method !== 'string' || path === undefined || typeof handler !== 'string') return
    const module = handler.replace(/\.\w+$/, '')
    const inFolder = posix.join(folder, module)
    // The program may have computed the path from the folder in which it starts.
    const sources = [inFolder, inFolder.replace(/(?:^|(?<=\/))(?:dist|build|lib)\//, 'src/'), module]
    const found = sources.flatMap((source) => EXTENSIONS.map((end) => source + end))
    const file = found.find((each) => this.#files.all.has(each))
    // `{proxy+}` matches the rest of a path and becomes `*`.
    const whole = typeof path === 'string' ? path.replace(/\{\w+\+\}/, '*') : path
    const root = /^(?:any|\*)$/i.test(method) ? 'ALL' : method.toUpperCase()
    if (file === undefined) return
    const name = handler.slice(handler.lastIndexOf('.') + 1)
    const place: Call = { file, code: { is: 'other', parts: [], from: 0, to: 0 } }
    // If the file exists but the export isn't found, the route is still added, without a handler
    // and with the start of the file as its place.
    if (!addExported(this.#run, this.#files.moduleAt(file), name, new Thing(file), root, whole))
      this.#run.addRoute(new Thing(file), [root], whole, undefined, place)
  }

  /** `createCoreRouter('api::order.order')`, `{ routes: [{ method: 'GET', path: '/orders', handler: 'order.find' }] }` */
  addStrapi(file: string, program: string): void {
    const run = this.#run
    const exported = exportedSettings(run, this.#files.moduleAt(file))
    // A router made by a call is described by its arguments, a plain object by its `routes`;
    // `madeBy` tells them apart.
    const { callee, given = [] } = (exported instanceof Thing && exported.madeBy) || {}
    const place = exported instanceof Thing ? exported.origin : undefined
    const add = (method: string, path: PathText, code?: Expression) => {
      // Points to the route's own code if known, else to the exported object, else to the start of
      // the file.
      const call = { file, code: code ?? place?.code ?? { is: 'other', parts: [], from: 0, to: 0 } } as const
      run.addRoute(new Thing('strapi'), [method], run.join(['/api/', path]), undefined, call)
    }
    if (callee instanceof Library && callee.name.endsWith('createCoreRouter')) {
      // `api::order.order` leads to `src/api/order/content-types/order/schema.json`, which holds
      // the names used in paths. Without that schema no routes are added.
      const [, type, name] = /^api::([\w-]+)\.([\w-]+)$/.exec(`${run.textOf(given[0]?.value)}`) ?? []
      const schema = `${program}src/api/${type}/content-types/${name}/schema.json`
      if (!name || !this.#files.all.has(schema)) return
      const content = exportedSettings(run, this.#files.moduleAt(schema))
      const info = fieldOf(run, content, 'info')
      const isSingle = run.force(fieldOf(run, content, 'kind') ?? null) === 'singleType'
      // Collections are served under their plural name and single types under their singular one;
      // the name from the identifier is the fallback.
      const path = run.textOf(fieldOf(run, info, isSingle ? 'singularName' : 'pluralName')) ?? name
      const options = given[1]?.value
      const listed = (option: string) => itemsIn(run.force(fieldOf(run, options, option) ?? null))
      // A missing option yields a list that starts with null. For `only` this allows all actions,
      // and for `except` it excludes none.
      const [only, except] = [listed('only'), listed('except')]
      // With the plural name `orders` and `only: ['find', 'findOne']`, this adds GET for `orders`
      // and for `orders/:id`.
      for (const [action, method, row] of isSingle ? SINGLE_ACTIONS : ACTIONS)
        if ((only[0] === null || only.includes(action)) && !except.includes(action))
          add(method, row ? run.join([path, '/:id']) : path)
      return
    }
    for (const each of itemsIn(run.force(fieldOf(run, exported, 'routes') ?? null))) {
      const [method, path] = ['method', 'path'].map((name) => run.textOf(fieldOf(run, each, name)))
      const code = each instanceof Thing ? each.origin?.code : undefined
      if (typeof method === 'string' && path !== undefined) add(method.toUpperCase(), path, code)
    }
  }

  /** `export default [route('orders', './orders.tsx', [index('./list.tsx')])]` */
  addPages(file: string): void {
    const module = this.#run.force(this.#files.moduleAt(file))
    const all = module instanceof ModuleValue ? module.member('default') : undefined
    if (all !== undefined) this.#addPagesIn(all, '', posix.dirname(file))
  }

  /**
   * `outer` is the path of the parents, and `levels` ends the recursion for lists that are nested
   * too deeply or contain themselves.
   */
  #addPagesIn(value: Value, outer: PathText, folder: string, levels = 20): void {
    const run = this.#run
    for (const each of levels > 0 ? itemsIn(run.force(value)) : []) {
      const page = run.force(each)
      const { callee, given = [] } = (page instanceof Thing && page.madeBy) || {}
      // Anything not made by a helper of React Router is passed over together with its children.
      if (!(callee instanceof Library) || !callee.name.startsWith('@react-router/dev/routes.')) continue
      const kind = memberName(callee.name)
      const [first = null, second = null] = given.map((argument) => run.force(argument.value))
      const hasPath = kind === 'route' || kind === 'prefix'
      // Only `route` and `prefix` extend the path; an index or a layout hands on that of its
      // parent.
      const path = hasPath ? run.join([outer, '/', first ?? '']) : outer
      // The module is the second argument of `route` and the first of `index`. Other kinds add no
      // route of their own, but their children are still read.
      const source = kind === 'route' ? second : kind === 'index' ? first : null
      // Modules are relative to the folder of the routes file. The check of the text below avoids
      // evaluating pages that mention neither function.
      const found = typeof source === 'string' ? posix.join(folder, source) : ''
      if (/\b(?:loader|action)\b/.test(found && this.#files.textOf(found)))
        for (const [method, name] of [
          ['GET', 'loader'],
          ['POST', 'action'],
        ] as const)
          addExported(run, this.#files.moduleAt(found), name, new Thing(found), method, path)
      // Children are the last list among the arguments, whatever their position, since the
      // arguments before them differ by kind.
      const children = given
        .map((argument) => run.force(argument.value))
        .findLast((argument) => argument instanceof List)
      if (children) this.#addPagesIn(children, path, folder, levels - 1)
    }
  }
}

/**
 * Adds the route of an exported function, or of the last one in a list; returns false if there is none. If it passes
 * requests to a router, that has the actual routes.
 */
export function addExported(
  run: Interpreter,
  exported: Value,
  name: string,
  on: Thing,
  method: string,
  path: PathText,
): boolean {
  const module = run.force(exported)
  // Exports may be those of a module or the fields of a plain object.
  const found = module instanceof ModuleValue ? module.member(name) : fieldOf(run, module, name)
  const value = run.force(itemsIn(run.force(found ?? null)).at(-1) ?? null)
  const place: Call | undefined =
    value instanceof FunctionValue
      ? {
          file: value.scope.file,
          code: { is: 'function', code: value.code, from: value.code.from, to: value.code.to },
        }
      : value instanceof Thing
        ? value.origin
        : undefined
  // Without a place in the code there is nothing to show for the handler, so the caller decides
  // whether to add the route in another way.
  if (!place) return false
  const handler = value instanceof FunctionValue ? new FunctionValue(value.code, value.scope) : value
  const below = value instanceof Thing ? value.router : undefined
  run.addRoute(on, [method], path, { value: handler, code: place.code }, place, below)
  return true
}

/** The actions of Strapi. The last member is set if the path ends with an id. */
const ACTIONS = [
  ['find', 'GET', false],
  ['findOne', 'GET', true],
  ['create', 'POST', false],
  ['update', 'PUT', true],
  ['delete', 'DELETE', true],
] as const
/**
 * A single type has just one entry, so no path ends with an id, and there is no `findOne` or
 * `create`.
 */
const SINGLE_ACTIONS = [
  ['find', 'GET', false],
  ['update', 'PUT', false],
  ['delete', 'DELETE', false],
] as const
