import { oncePer } from '../../../../common/once.ts'
import type { FileList } from '../../contract.ts'
import type { ClassCode } from '../../program/code.ts'
import { foldersOf } from '../../program/folders.ts'
import { RunningProgram } from '../../program/interpreter.ts'
import type { Interpreter } from '../../program/language.ts'
import { type FoundRoute, findRoutes, type ProgramReader, RouteFunctions, type Sources } from '../../program/routes.ts'
import { addSpecifiedRoutes } from '../../program/specifications.ts'
import { ClassValue, FunctionValue, Thing } from '../../program/values.ts'
import { joinPath } from '../../shared/http.ts'
import { withNamedMethods } from './alternatives.ts'
import type { PythonRoute } from './handlers.ts'
import { PythonLibraries } from './libraries.ts'
import { PythonModules } from './modules.ts'
import { withCatchAll } from './paths.ts'
import { Settings } from './settings.ts'
import { translatePython } from './translate.ts'
import { withVersion } from './versions.ts'
import { type ViewRoute, Views } from './views.ts'

export interface PythonProgram extends Sources {
  /** All Python files of the repository. */
  all: FileList
}

const VERBS = 'get|post|put|patch|delete|head|options|websocket|all|any'
const METHODS =
  'include_router|register_blueprint|blueprint|mount|add_router|add_subapp|add_api|add_namespace|add_url_rule|add_routes|add_view|add_handlers?|register_endpoint|(?:add|register)_\\w{0,30}(?:route|resource|endpoint|handler)|add_(?:get|post|put|patch|delete)'
const CLASSES =
  'FastAPI|Flask|Quart|Blueprint|Starlette|Sanic|Bottle|Litestar|Robyn|Configurator|Application|A[Pp][Ii]|Namespace|Router|RouteTableDef|Route|Mount'

// Each alternative starts with characters that are rare, and looks back from there.
const CALLS = [
  // `app.get("/orders")`, `router.route(PATH)`
  String.raw`\((?=\s*(?:\w{1,30}\s*=\s*)?(?:[rfbuRFBU]{0,2}['"][/^<{]|\w{0,30}(?:[pP]ath|PATH|[pP]refix|PREFIX|URL|[rR]oute)))(?<=\.(?:\w{0,30}route|${VERBS})\()(?<!(?:requests|httpx|[cC]lient|[sS]ession)\.\w{1,30}\()`,
  String.raw`\((?<=\.(?:${METHODS})\()`,
  // `api.route(OrderList, "order_list", "/orders")`
  String.raw`\((?=\s*[A-Z]\w{0,60},)(?<=\.route\()`,
  // `partial(app.register_blueprint, orders)`
  String.raw`\.(?:include_router|register_blueprint),`,
  String.raw`\((?<=(?:${CLASSES})\()`,
  // `create_app(blueprints=BLUEPRINTS)`
  String.raw`\((?<=(?:create|make|build|get)_(?:app|application|api)\()`,
  // `router.register("orders", Orders)`, `Orders.register(app)`
  String.raw`\((?=\s*(?:prefix\s*=\s*)?(?:[rf]{0,2}['"]|\w{0,30}[pP]refix|[a-z]\w{0,30}\)))(?<=\.register\()`,
  // `path("orders/", views.list)`
  String.raw`\((?=\s*[rfRF(]{0,3}['"])(?<=\b(?:re_path|path|url|include)\()`,
  // `(r"/orders", OrderHandler)`
  String.raw`\((?=\s*[rf]{0,2}['"]\^?\/[^'"\n]{0,200}['"][^,()\n]{0,40},\s*(?:\w{1,30}\.){0,3}[A-Z]\w{0,60}\s*[,)])`,
  'urlpatterns',
  // `register_view(OrderViewSet, 'orders')`
  String.raw`(?<=\n)register_\w{0,30}view\w{0,10}\(`,
  // `class OrderRouter(DefaultRouter):`
  String.raw`Router[,)](?<=\nclass \w{1,60}\([^()\n]{0,100}Router[,)])`,
  String.raw`\bweb\.application\(`,
  // `@api_config(route_name="orders")`
  String.raw`\broute_name=['"]`,
  // `@app.get(…)`, `@route("/orders")`, `@expose`
  String.raw`@(?:\w{1,30}\.){0,4}(?:\w{0,30}route|view_config|resource|expose|api_controller|http_\w{1,10}|${VERBS})\b`,
  String.raw`@(?:\w{1,30}\.){0,4}\w{1,40}\(\s*[rfu]?['"][/^]`,
]

/** Matches the code that may add routes. */
const SIGNS = new RegExp(CALLS.join('|'))

// A decorator may keep its class for a table: `@register_view(Order, "pay")`
const DECORATED = String.raw`\nclass (?<=\)\n(?:@[^\n]{0,200}\n){0,5}class )(?<=\n@(?!(?:\w+\.)*(?:dataclass|register|method_decorator|extend_schema\w*)\()[^\n]{0,200}\n(?:@[^\n]{0,200}\n){0,5}class )`

// `@frappe.whitelist()` above a function
const LISTED = String.raw`\n@[\w.]{0,60}whitelist`

/** Matches the files that may add routes. */
export const FILES = new RegExp(`${SIGNS.source}|${DECORATED}|${LISTED}`)

/** Finds the routes of a Python program by running the code that adds them. */
export function pythonRoutesOf(program: PythonProgram): FoundRoute[] {
  const { textOf } = program
  const files = new Set(program.files)
  const isRelevant = (file: string) => files.has(file)
  const routeFunctions = new RouteFunctions(program, SIGNS)
  const classes = new Map<ClassCode, boolean>()
  const declaresRoutes = (code: ClassCode, file: string): boolean => {
    const known = classes.get(code) ?? (isRelevant(file) && SIGNS.test(textOf(file).slice(code.from, code.to)))
    classes.set(code, known)
    return known
  }
  const libraries = new PythonLibraries(
    (fn) => routeFunctions.has(fn),
    ({ code, scope: { file } }) => declaresRoutes(code, file),
    foldersOf(program.all),
    (name, file) => settings.find(name, file),
  )
  const run = new RunningProgram(libraries)
  const modules = new PythonModules(run, program, isRelevant, () => libraries.complete(run, program.files))
  const settings = new Settings(run, modules, program)
  libraries.use(modules)
  startApplications(run, program, modules)
  addSpecifiedRoutes(
    run,
    program.all,
    textOf,
    (name, specification) => modules.named(specification, name),
    (...specified) => libraries.addSpecification(...specified),
  )
  // Django loads its tables after all applications, whose modules may register views for them.
  const ordered = program.files.toSorted((a, b) => Number(isTable(a)) - Number(isTable(b)))
  const routes: (FoundRoute & PythonRoute)[] = findRoutes(run, { ...program, files: ordered }, modules, routeFunctions)
  const found = withViews(
    run,
    routes.flatMap((route) => libraries.viewsOf(withVersion(route))),
    textOf,
  )
  // Several calls may create the same application.
  const keyOf = ({ root, field, file, code }: FoundRoute) => `${root} ${field} ${file} ${code.from}`
  return [
    ...new Map(
      withNamedMethods(found).map((route) => [keyOf(route), { ...route, field: withCatchAll(route.field) }]),
    ).values(),
  ]
}

const isTable = (file: string) => /urls(?:\/|\.py$)/.test(file)

/** Runs the code with which Django's applications start, because tables may read what it registers. */
function startApplications(run: Interpreter, { all, textOf }: PythonProgram, modules: PythonModules): void {
  for (const file of all) {
    if (!/(?:^|\/)apps(?:\/__init__)?\.py$/.test(file) || !REGISTERS.test(textOf(file))) continue
    for (const value of modules.load(file, true).names.values()) {
      const ready = value instanceof ClassValue ? value.method('ready') : undefined
      if (!ready || !(value instanceof ClassValue)) continue
      const self = new Thing('self')
      const module = file.replace(/apps(?:\/__init__)?\.py$/, '__init__.py')
      if (all.has(module)) self.fields.set('module', modules.moduleAt(module))
      run.limited(() => run.apply(new FunctionValue(ready.code, value.scope, self, undefined, value), [], undefined))
    }
  }
}

const REGISTERS = /def ready\([\s\S]*(?:\.register|autodiscover\w*)\(/

/** Returns the routes of classes for each of their methods. */
function withViews(
  run: Interpreter,
  routes: readonly (FoundRoute & PythonRoute)[],
  textOf: (file: string) => string,
): FoundRoute[] {
  const views = new Views(run, textOf)
  // By the code of the class.
  const parameters = new Map<object, Set<string>>()
  for (const { by, field } of routes) {
    if (!by) continue
    const { code } = by.type
    const known = parameters.get(code) ?? new Set()
    for (const name of parametersIn(field)) known.add(name)
    parameters.set(code, known)
  }
  return routes.flatMap((route): FoundRoute[] => {
    const { by, field } = route
    if (!by) return [route]
    const all = run.limited(() => views.routesOf(by)) ?? []
    const below = routesAt(field, all, parameters.get(by.type.code)!)
    if (below.length > 0)
      return below.map(({ root, path, parts }) => {
        return { ...route, root, field: joinPath(field, path), ofClass: { type: by.type, parts } }
      })
    return by.kind === 'by name' ? [] : [route]
  })
}

const parametersIn = (path: string) => Array.from(path.matchAll(/:(\w+)/g), ([, name = '']) => name)

/** A class may have several paths with these parameters, but each of its methods only handles those with its own. */
function routesAt(field: string, routes: readonly ViewRoute[], known: ReadonlySet<string>): readonly ViewRoute[] {
  // Without a name, the parameters can't be compared.
  if (/(?<!\w)\*/.test(field)) return routes
  const given = parametersIn(field)
  const fitting = routes.filter(({ params }) => {
    // A decorator provides parameters that no path contains, perhaps instead of others.
    if (!params?.needed.every((name) => known.has(name))) return true
    const isAccepted = (name: string) => params.needed.includes(name) || params.optional.includes(name)
    return params.needed.every((name) => given.includes(name)) && given.every(isAccepted)
  })
  // If none fits, the path is incomplete.
  return fitting.length > 0 ? fitting : routes
}

const NAME = '[A-Za-z_][A-Za-z0-9_]*'

/** Finds all files that `FILES` matches, and some others: git has no lookbehinds, and reads single lines. */
const ERE = [
  String.raw`\.(${NAME}_)?(route|${VERBS})\([[:space:]]*(${NAME}[[:space:]]*=[[:space:]]*)?([rfbuRFBU]*['"][/^<{]|[A-Za-z_]*([pP]ath|PATH|[pP]refix|PREFIX|URL|[rR]oute))`,
  String.raw`\.(${METHODS.replaceAll('(?:', '(').replaceAll('\\w{0,30}', '[a-z_]*')}|register)[(,]`,
  String.raw`(${CLASSES}|(create|make|build|get)_(app|application|api))\(`,
  String.raw`\.route\([[:space:]]*[A-Z][A-Za-z0-9_]*,`,
  String.raw`(^|[^A-Za-z0-9_.])(re_path|path|url|include)\(`,
  String.raw`\([[:space:]]*[rf]*['"]\^?/[^'"]*['"][^,()]*,[[:space:]]*(${NAME}\.)*[A-Z]`,
  'urlpatterns|web[.]application\\(|^class .*Router[,)]|^register_[a-z_]*view[a-z_]*\\(',
  `route_name=['"]`,
  String.raw`@(${NAME}\.)*(${NAME}_)?(route|view_config|resource|expose|api_controller|${VERBS})`,
  String.raw`^@(${NAME}\.)*${NAME}\(|^@[A-Za-z0-9_.]*whitelist`,
  String.raw`^[[:space:]]+@(${NAME}\.)*${NAME}\([[:space:]]*[rfu]?['"][/^]`,
].join('|')

// Nearly every folder with copies of libraries contains one of these.
const COPY = /^(.+\/)(?:certifi|urllib3)\/__init__\.py$/

/** Returns the files that aren't copies of libraries. */
const ownFiles = oncePer((files: FileList): FileList => {
  const copies = [...files].flatMap((file) => COPY.exec(file)?.[1] ?? [])
  return copies.length === 0
    ? files
    : new Set([...files].filter((file) => !copies.some((folder) => file.startsWith(folder))))
})

export const pythonProgram: ProgramReader = {
  ere: ERE,
  translate: translatePython,
  routesOf: (sources, files) => {
    const all = ownFiles(files)
    const adding = sources.files.filter((file) => all.has(file) && FILES.test(sources.textOf(file)))
    return pythonRoutesOf({ ...sources, files: adding, all })
  },
}
